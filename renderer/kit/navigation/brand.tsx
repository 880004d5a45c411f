/**
 * Two stateless pictures, a mark in the theme's colours and a name in text, which serve the
 * navigation's default header and its foot.
 */
export function BrandMark() {
  return (
    <svg width="40" height="40" viewBox="0 0 40 40" aria-hidden="true">
      <rect width="40" height="40" rx="10" fill="var(--color-blue)" />
      <path
        d="M20 9a7 7 0 0 0-3 13.3V31h6v-3h-2.5v-2H23v-3.7A7 7 0 0 0 20 9Zm0 4.5a2.5 2.5 0 1 1 0 5 2.5 2.5 0 0 1 0-5Z"
        fill="var(--color-surface)"
      />
    </svg>
  );
}

export function BrandName() {
  return <span className="kit-nav-brand-name">Halvern</span>;
}
