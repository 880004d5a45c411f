/**
 * Does what a person does in the browser: opens the address, chooses who signs in, or cancels with an empty
 * name. Gives the address that the browser would hand back to the program.
 */
export async function signInThroughBrowser(address: string, userName: string): Promise<string> {
  const { origin, pathname, searchParams } = new URL(address);
  const page = await fetch(address, { redirect: 'manual' });
  if (page.status !== 200)
    return page.headers.get('location') ?? Promise.reject(new Error(await page.text()));
  const body = new URLSearchParams([...searchParams, ['person', userName]]);
  const answer = await fetch(origin + pathname, { method: 'POST', body, redirect: 'manual' });
  return answer.headers.get('location') ?? Promise.reject(new Error(await answer.text()));
}
