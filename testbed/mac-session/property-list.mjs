/** Property lists in XML, as macOS keeps them. */

const ESCAPES = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };
const escapeXml = (text) => text.replace(/[&<>]/g, (character) => ESCAPES[character]);
const unescapeXml = (text) =>
  text.replace(/&\w+;/g, (name) => Object.keys(ESCAPES).find((character) => ESCAPES[character] === name));

export function parsePropertyList(xml) {
  const tokens = xml.slice(xml.indexOf('<plist')).matchAll(/<(\/?\w+)[^>]*?(\/?)>([^<]*)/g);
  const next = () => {
    const { value, done } = tokens.next();
    if (done) throw new Error('The property list ends too early');
    const [, tag, slash, text] = value;
    return { tag, isEmpty: slash !== '', text };
  };
  const readText = ({ isEmpty, text }) => {
    if (isEmpty) return '';
    next();
    return unescapeXml(text);
  };
  const read = (token) => {
    switch (token.tag) {
      case 'true':
      case 'false':
        return token.tag === 'true';
      case 'string':
        return readText(token);
      case 'integer':
      case 'real':
        return Number(readText(token));
      case 'array': {
        const list = [];
        if (!token.isEmpty) for (let one = next(); one.tag !== '/array'; one = next()) list.push(read(one));
        return list;
      }
      case 'dict': {
        const entries = [];
        if (!token.isEmpty)
          for (let key = next(); key.tag !== '/dict'; key = next())
            entries.push([readText(key), read(next())]);
        return Object.fromEntries(entries);
      }
      default:
        throw new Error(`Unexpected <${token.tag}>`);
    }
  };
  next();
  return read(next());
}

export const toPropertyList = (value) =>
  `<?xml version="1.0" encoding="UTF-8"?>\n<plist version="1.0">${toXml(value)}</plist>\n`;

function toXml(value) {
  if (typeof value === 'string') return `<string>${escapeXml(value)}</string>`;
  if (typeof value === 'number') return `<integer>${value}</integer>`;
  if (typeof value === 'boolean') return `<${value}/>`;
  if (Array.isArray(value)) return `<array>${value.map(toXml).join('')}</array>`;
  const entries = Object.entries(value).map(([key, one]) => `<key>${escapeXml(key)}</key>${toXml(one)}`);
  return `<dict>${entries.join('\n')}</dict>`;
}
