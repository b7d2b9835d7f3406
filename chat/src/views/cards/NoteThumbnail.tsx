/*
 * Draws notes as small rectangles in an SVG whose coordinates are those of the layout, and draws
 * nothing when the layout yields no boxes.
 */
import { layoutNoteThumbnail, type NoteThumbnailOptions } from "@corvane/editors/arrangement";
import type { NoteValues } from "@corvane/page/project/read";
import { useMemo } from "react";

/**
 * One frozen object serves as the default, so its identity stays the same and the memo below holds
 * between renders.
 */
export const NOTE_THUMBNAIL_LAYOUT: NoteThumbnailOptions = Object.freeze({
  width: 220,
  height: 64,
  padding: 6,
  minNoteWidth: 2,
  minNoteHeight: 2,
  maxNoteHeight: 8,
});

interface NoteThumbnailProps {
  readonly notes: readonly (NoteValues & { readonly id?: string })[];
  readonly fillColor?: string;
  readonly layoutOptions?: NoteThumbnailOptions;
}

/** A few bars at a glance, laid out as the arrangement lays out its clips and stretched to the width of its box. */
export function NoteThumbnail({
  notes,
  fillColor = "var(--agent-line-added-text)",
  layoutOptions = NOTE_THUMBNAIL_LAYOUT,
}: NoteThumbnailProps) {
  const boxes = useMemo(() => layoutNoteThumbnail(notes, layoutOptions), [notes, layoutOptions]);
  if (boxes.length === 0) return null;
  // The drawing stretches without keeping its proportions: in a box of 440 by 64, a note 2 units
  // wide is drawn 4 wide and no taller.
  return (
    <svg
      className="note-thumbnail"
      role="img"
      aria-label="Generated notes preview"
      viewBox={`0 0 ${layoutOptions.width} ${layoutOptions.height}`}
      preserveAspectRatio="none"
      style={{ fill: fillColor }}
    >
      {boxes.map((box) => (
        <rect key={box.id} x={box.x} y={box.y} width={box.width} height={box.height} rx={2} fillOpacity={box.opacity} />
      ))}
    </svg>
  );
}
