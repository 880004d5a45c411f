/** A base class whose objects have every member of the record that they are made of. */
export function recordClass<T extends object>(): new (record: T) => T {
  return class {
    constructor(record: T) {
      Object.assign(this, record);
    }
  } as new (
    record: T,
  ) => T;
}
