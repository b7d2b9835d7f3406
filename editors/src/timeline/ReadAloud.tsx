import { beatsToBarBeatParts } from "@corvane/midi-shared";
import { isGoingByTab } from "@corvane/page/keyboard";

/** Where the keys are in an editor, and on what: the focus stays on the whole of it, and a screen reader hears of no more. */
export const ReadAloud = ({ text }: { readonly text: string }) => (
  <span aria-live="polite" className="studio-unseen">
    {isGoingByTab() && text}
  </span>
);

export function placeInWords(beats: number, timeSignature: string): string {
  const { bar, beat } = beatsToBarBeatParts(beats, timeSignature);
  return `bar ${bar}, beat ${Number(beat.toFixed(2))}`;
}
