const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};

/** The error text of a program can hold control characters, which no document admits: they are left out. */
export function escapeXml(text: string): string {
  return text.replace(
    /[&<>"']|(?![\t\n\r])[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu,
    (character) => ESCAPES[character] ?? '',
  );
}
