/**
 * Draws the wordmark as inline vector shapes; the role and the label make it a single named image
 * for screen readers.
 */
export function Wordmark() {
  return (
    <svg className="wordmark" viewBox="0 0 216 53" role="img" aria-label="Corvane">
      <path d="M31.5 19.8A12 12 0 1 0 31.5 36.2" />
      <circle cx="53" cy="28" r="12" />
      <path d="M77 40V28a11.5 11.5 0 0 1 10-11.6M95 16.5 105 39.5 115 16.5" />
      <circle cx="135" cy="28" r="12" />
      <path d="M147 16.5V40M160 40V27a10 10 0 0 1 20 0V40M190.5 28H214A12 12 0 1 0 210.5 36.4" />
    </svg>
  );
}
