/*
 * Draws a drop that `planDropPreview` has laid out: the band of a track, the line where new tracks
 * will come, a ghost for each planned clip, and a message at the pointer's side of the work. It
 * keeps no state. Vertical places arrive in pixels, while horizontal ones arrive in beats and are
 * converted here.
 */
import { detectKeyboardPlatform } from "@corvane/page/keyboard";
import { Icon } from "@corvane/page/ui";
import { type DraggedFile, dropOverlayMessage } from "./draggedFiles.ts";
import type { DropPreview } from "./planDropPreview.ts";
import "./dropOverlay.css";

interface ArrangementDropOverlayProps {
  readonly preview: DropPreview;
  readonly files: readonly DraggedFile[];
  /**
   * Changes only the message here, since the ghosts were already planned with it. The hint about
   * the key needs more than one file.
   */
  readonly stack: boolean;
  /** In beats. */
  readonly scrollX: number;
  /**
   * Scales both place and width: a ghost at beat 8 with `scrollX` 2 and 20 pixels per beat starts
   * at 120 pixels.
   */
  readonly pixelsPerBeat: number;
}

/**
 * Keeps short clips visible when zoomed out: 4 beats at 2 pixels each would be 8 pixels wide, and
 * are drawn 24 wide. The left edge stays true to the beat.
 */
const DROP_GHOST_MIN_WIDTH_PX = 24;

/** Lies over the arrangement's lanes while files are held there. */
export function ArrangementDropOverlay({ preview, files, stack, scrollX, pixelsPerBeat }: ArrangementDropOverlayProps) {
  // The line is compared with null because 0 is a real place, above which it is never drawn.
  // Ghosts sit 2 pixels inside their band at both ends, so a band of 64 gives a ghost of 60.
  const { highlight, insertLineTop, ghosts } = preview;
  return (
    <div className="arrangement-drop" aria-hidden="true" data-testid="arrangement-drop-overlay">
      {highlight && <i className="band" style={highlight} data-testid="arrangement-drop-highlight" />}
      {insertLineTop !== null && (
        <i
          className="insert-line"
          style={{ top: Math.max(0, insertLineTop - 1) }}
          data-testid="arrangement-drop-insert-line"
        />
      )}
      {ghosts.map(({ key, kind, label, top, height, startBeat, lengthBeats }) => (
        <span
          key={key}
          className="ghost"
          style={{
            left: (startBeat - scrollX) * pixelsPerBeat,
            width: Math.max(DROP_GHOST_MIN_WIDTH_PX, lengthBeats * pixelsPerBeat),
            top: top + 2,
            height: Math.max(0, height - 4),
          }}
          data-testid="arrangement-drop-ghost"
          data-kind={kind}
          data-start-beat={startBeat}
          data-top={top}
        >
          <Icon name={kind === "midi" ? "file-music" : "file-audio"} size={14} />
          {label && <span className="label">{label}</span>}
        </span>
      ))}
      <span className="float tip" data-testid="arrangement-drop-message">
        {dropOverlayMessage(files)}
        {stack && <span className="stacked">Stacked</span>}
        {!stack && files.length > 1 && (
          <span className="stacked">Hold {detectKeyboardPlatform() === "mac" ? "⌘" : "Ctrl"} for a track each</span>
        )}
      </span>
    </div>
  );
}
