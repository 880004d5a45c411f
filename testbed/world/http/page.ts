/*
 * Wraps a title and a body in a complete HTML page. Both go in as they are, so callers pass
 * foreign text through escapeHtml first.
 */
import { Reply } from './call';

const STYLE = `
  body { font: 16px/1.5 system-ui, sans-serif; max-width: 60rem; margin: 3rem auto; padding: 0 1rem; }
  button { font: inherit; margin: 0 .5rem .5rem 0; padding: .3rem .8rem; }
  td { padding: .2rem 1rem .2rem 0; }`;

export function page(title: string, body: string): Reply {
  return Reply.file(
    'text/html; charset=utf-8',
    `<!doctype html><html lang="en"><title>${title}</title><meta name="viewport" content="width=device-width">
<style>${STYLE}</style><h1>${title}</h1>${body}</html>`,
  );
}

export function escapeHtml(text: string): string {
  // A double quote becomes &#34;, which also suits attribute values.
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
