/*
 * Sets up and renders the real piano roll at a given size. layOutRoll writes the layout and
 * composition stores for a project, and RollPicture renders what they hold, with a toolbar above
 * it if asked for. The toolbar's data comes up from PianoRoll into state held here and goes down
 * to Toolbar.
 */
import { compositionStore } from "@corvane/page/appState";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { useState } from "react";
import {
  PianoRoll,
  PianoRollToolbar,
  type PianoRollToolbarData,
  pianoRollLayoutStore,
  usePianoRollToolbarState,
} from "../../index.ts";
import { SHOWN_CLIP } from "../song.ts";

export interface RollPictureLayout {
  /** 0.75 gives rows of 12 pixels. */
  readonly noteZoom?: number;
  readonly velocityLaneHeight?: number;
  readonly hasInspector?: boolean;
  readonly highlightsScale?: boolean;
}

/** The highest row in view is that of E5, and all of the clip fits in. */
export function layOutRoll(projectId: string, layout: RollPictureLayout): void {
  const { noteZoom = 0.75, velocityLaneHeight = 0, hasInspector = false, highlightsScale = false } = layout;
  const held = pianoRollLayoutStore.getState();
  held.setPianoRollLayoutInspectorVisible(projectId, hasInspector);
  held.setPianoRollLayoutScaleHighlightingEnabled(projectId, highlightsScale);
  held.setPianoRollLayoutVelocityLaneHeight(projectId, velocityLaneHeight);
  // Half of 292 pixels at 12 pixels a row is 292 / 24 ≈ 12.17 rows, so the centre lies at pitch
  // 63.83. The figure is worked out for the default noteZoom of 0.75.
  held.setPianoRollLayoutViewport(
    projectId,
    { kind: "clip", id: SHOWN_CLIP },
    { scrollXBeats: 0, centerPitch: 76 - 292 / 24 },
  );
  // Four bars of 4/4 are the 16 beats of the clip.
  compositionStore.getState().setCompositionSettings({
    displayedBars: 4,
    noteZoom,
    quantization: 0.25,
    selectedKey: highlightsScale ? "F" : "C",
    selectedScale: highlightsScale ? "Minor" : "Any",
  });
}

interface RollPictureProps {
  readonly width: number | string;
  readonly height: number | string;
  readonly hasToolbar?: boolean;
}

/** The piano roll as the studio shows it. The height is that of the notes and the lane. */
export function RollPicture({ width, height, hasToolbar = false }: RollPictureProps) {
  // Null until PianoRoll has reported its notes, and again when it goes. The setter keeps its
  // identity, so passing it down doesn't make PianoRoll report again.
  const [data, setData] = useState<PianoRollToolbarData | null>(null);
  return (
    <div style={{ width }}>
      {hasToolbar && <Toolbar data={data} />}
      <div style={{ display: "flex", height }}>
        <PianoRoll onToolbarDataChange={setData} />
      </div>
    </div>
  );
}

function Toolbar({ data }: { readonly data: PianoRollToolbarData | null }) {
  const state = usePianoRollToolbarState(
    () => void undoLastChange(),
    () => void redoLastChange(),
  );
  return <PianoRollToolbar {...state} data={data} />;
}
