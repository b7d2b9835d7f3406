/** The text's first `length` UTF-16 units, or one less where the cut would leave half of an emoji. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "");
}
