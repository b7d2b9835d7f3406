import { keepsFewNotes, mergeNotes } from "./mergedNotes.ts";

/** A long evening's edits of one clip needn't all be gone through. */
export function fewTexts(texts: readonly string[], most: number): readonly string[] {
  const step = Math.max(1, (texts.length - 1) / most);
  return texts.filter((_, index) => index % step < 1 || index === texts.length - 1);
}

/**
 * Takes an edit back of which others have changed the notes since. `texts` are the notes as that edit had left them, as each
 * later one did, where that is known, and as they are now. What became of a note shows better in each edit by itself than
 * in what all of them have come to.
 */
export function takeBackNotes(found: string, texts: readonly string[], meter: string): string {
  const [left, present] = [texts[0]!, texts.at(-1)!];
  const isWhole = keepsFewNotes(left, present, meter);
  const steps = isWhole ? [left, present] : fewTexts(texts, 12);
  return steps
    .slice(1)
    .reduce((reached, text, index) => mergeNotes(steps[index]!, reached, text, meter, { takesBack: "mine" }), found);
}
