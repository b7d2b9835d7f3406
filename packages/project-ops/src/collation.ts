/** The one locale-aware order of ids and labels, the same on every machine. */
export const collator = new Intl.Collator("en");
