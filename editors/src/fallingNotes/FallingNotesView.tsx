/*
 * Measures the area it is given and splits it between the falling notes and a keyboard of fixed
 * height below them. The playback hook sits in the inner component, so it runs only while there is
 * a size to draw into, and one call of it feeds both canvas and keyboard with the same beat. A
 * right click stores the pointer's position as the menu's anchor, and closing the menu sets it
 * back to null.
 */
import "./fallingNotes.css";
import { shellStore } from "@corvane/page/appState";
import { type AnchorPoint, ContextMenu } from "@corvane/page/ui";
import { useRef, useState } from "react";
import { useMeasuredSize } from "../timeline/scroll/useMeasuredSize.ts";
import { FallingNotesCanvas } from "./FallingNotesCanvas.tsx";
import { FallingNotesKeyboard } from "./FallingNotesKeyboard.tsx";
import { useFallingNotesPlayback } from "./useFallingNotesPlayback.ts";

/** In pixels. */
export const FALLING_NOTES_KEYBOARD_HEIGHT = 120;

/** In the place of all editors: the project's notes fall onto a keyboard. */
export function FallingNotesView() {
  const area = useRef<HTMLDivElement>(null);
  // Until there is a measurement the size counts as zero, which holds back the content below.
  const { width, height } = useMeasuredSize(area) ?? { width: 0, height: 0 };
  const [menuAt, setMenuAt] = useState<AnchorPoint | null>(null);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the window bar leads back too.
    <div
      ref={area}
      className="falling-notes"
      data-testid="falling-notes"
      onContextMenu={(event) => {
        // Keeps the browser's own menu from opening as well.
        event.preventDefault();
        setMenuAt({ x: event.clientX, y: event.clientY });
      }}
    >
      {width > 0 && height > 0 && <FallingNotes width={width} height={height} />}
      <ContextMenu
        label="Falling notes"
        anchor={menuAt}
        items={[
          {
            id: "return-to-workspace",
            label: "Return to Workspace",
            icon: "undo-2",
            onSelect: () => shellStore.getState().setViewMode("workspace"),
          },
        ]}
        onClose={() => setMenuAt(null)}
      />
    </div>
  );
}

function FallingNotes({ width, height }: { readonly width: number; readonly height: number }) {
  const { currentBeat, notes, activeNotes } = useFallingNotesPlayback();
  // The keyboard keeps its height and the canvas takes what is left: 500 pixels leave 380. At 120
  // or less nothing is left and the canvas isn't rendered.
  const canvasHeight = Math.max(0, height - FALLING_NOTES_KEYBOARD_HEIGHT);
  return (
    <>
      {canvasHeight > 0 && (
        <FallingNotesCanvas width={width} height={canvasHeight} notes={notes} currentBeat={currentBeat} />
      )}
      <FallingNotesKeyboard activeNotes={activeNotes} width={width} height={FALLING_NOTES_KEYBOARD_HEIGHT} />
    </>
  );
}
