/** Tells the model that another attempt is worth it, unless the text says so itself. */
export function withRetryHint(text: string): string {
  const sentence = text.trim();
  if (!sentence) return "Please retry.";
  if (/retry|try again/i.test(sentence)) return text;
  return `${sentence}${/[.?!…]$/.test(sentence) ? "" : "."} Please retry.`;
}
