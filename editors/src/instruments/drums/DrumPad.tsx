/*
 * Draws one drum pad as a button and hands what happens to it back together with its note. A click
 * goes to `onSelect`, a drop goes through `useSampleDrop` to `onFiles`, and the pad itself changes
 * no sound. From the props, the state of the drop and the lookup of the user's sample it works out
 * one label, one source and one error, which the texts, the attributes and the class then share.
 */
import type { DrumPad as UserPad } from "@corvane/page/project/read";
import { midiPitchLabel } from "@corvane/playback/library";
import { type DroppedSamples, useSampleDrop } from "../../media/index.ts";
import { useIsAssetMissing } from "../previews/useProjectAssetRecord.ts";
import type { PadSource } from "./usePadAudition.ts";

interface DrumPadProps {
  readonly note: number;
  readonly kitLabel?: string;
  readonly userPad?: Pick<UserPad, "asset" | "label">;
  readonly isSelected: boolean;
  readonly isSounding: boolean;
  readonly importError?: string;
  readonly onSelect: (note: number) => void;
  readonly onFiles: (note: number, dropped: DroppedSamples) => void;
}

export function DrumPad(props: DrumPadProps) {
  const { note, kitLabel, userPad, isSelected, isSounding, importError, onSelect, onFiles } = props;
  const drop = useSampleDrop({ onSamples: (dropped) => onFiles(note, dropped) });
  // Asked with undefined on a pad without a user sample, since a hook has to run on every render.
  const isMissing = useIsAssetMissing(userPad?.asset.assetId);
  // An import error hides the message about a missing sample.
  const error = importError ?? (isMissing ? "This pad's sample is missing from the project." : undefined);
  const label = userPad?.label ?? kitLabel;
  const place = numberAndName(note);
  const source: PadSource = userPad ? "user" : kitLabel ? "kit" : "empty";
  // Without a label the pitch becomes the heading and the detail is the bare number, so that the
  // pitch isn't there twice: an unlabelled pad 36 reads "C2" and "36", one labelled "Kick" reads
  // "Kick" and "36 C2". An error replaces the detail, but not the heading.
  const [heading, detail] = [label ?? midiPitchLabel(note), error ? "Unavailable" : label ? place : note];
  const names: Record<PadSource, string> = {
    user: `Select and audition ${heading} ${detail}, user sample`,
    kit: `Select and audition ${heading} ${detail}`,
    empty: `Select empty pad ${heading} ${detail}`,
  };
  return (
    <button
      type="button"
      {...drop.dropProps}
      data-testid={`drum-pad-${note}`}
      data-midi={note}
      data-own-arrows=""
      data-pad-source={source}
      data-drop-state={drop.state}
      data-selected={isSelected || undefined}
      aria-label={names[source]}
      aria-pressed={isSounding}
      aria-current={isSelected || undefined}
      aria-invalid={error ? true : undefined}
      title={error ?? `${label ?? "Empty pad"} · ${place}`}
      className={`drum-pad ${padLook(drop.state, error !== undefined, isSounding, source)}`}
      onClick={() => onSelect(note)}
    >
      <span>{heading}</span> <small data-testid={`drum-pad-midi-${note}`}>{detail}</small>
      {userPad && <i className="user-mark" data-testid={`drum-pad-user-${note}`} />}
    </button>
  );
}

/** "36 C2" */
export const numberAndName = (note: number): string => `${note} ${midiPitchLabel(note)}`;

/**
 * The first match wins: a pad with an error still shows that it accepts a drop, and an error hides
 * that the pad is sounding.
 */
function padLook(dropState: string, hasError: boolean, isSounding: boolean, source: PadSource): string {
  if (dropState === "accept") return "accepts";
  if (dropState === "reject" || hasError) return "refused";
  if (isSounding) return "sounding";
  return source === "empty" ? "vacant" : "";
}
