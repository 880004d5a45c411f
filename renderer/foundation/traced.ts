/** The operation, telling the console when it begins and ends. What it works on can be secret and stays out. */
export function traced<Args extends unknown[], Result>(
  name: string,
  operation: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  return async (...args) => {
    console.debug(`${name}():ENTER`);
    try {
      return await operation(...args);
    } finally {
      console.debug(`${name}():LEAVE`);
    }
  };
}
