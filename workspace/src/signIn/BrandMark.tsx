/** The first letter of the name with a second voice in its opening. Its place gives it a height. */
export function BrandMark({ className }: { className?: string }) {
  return (
    <svg className={className} viewBox="0 0 63 84" fill="currentColor" aria-hidden="true">
      <path d="M51.5 18.5a30 30 0 1 0 0 47a4.8 4.8 0 0 0 -6 -7.6a20.4 20.4 0 1 1 0 -31.8a4.8 4.8 0 0 0 6 -7.6z" />
      <circle cx="52.7" cy="42" r="7.6" />
    </svg>
  );
}
