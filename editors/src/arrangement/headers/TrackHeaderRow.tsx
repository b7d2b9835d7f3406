import "./headers.css";
import { clickSelectTrack } from "@corvane/page/project/read";
import { type MouseEvent, memo } from "react";
import { ArrangementRowFrame } from "../view/ArrangementRowFrame.tsx";
import type { TrackHeaderRowProps } from "../view/arrangementParts.ts";
import { TrackAutomationControls } from "./automation/TrackAutomationControls.tsx";
import { TrackItem } from "./TrackItem.tsx";

/** A track at the left of the arrangement: what it plays, how loud it is, and the controls of its automation lanes. */
export const TrackHeaderRow = memo(function TrackHeaderRow(props: TrackHeaderRowProps) {
  const { projectId, track, row, isAutomationShown, isSelected, trackListWidth } = props;

  function select(event: MouseEvent) {
    if (!isOnHeaderItself(event)) return;
    clickSelectTrack(track.id, { shiftKey: event.shiftKey, toggleKey: event.metaKey || event.ctrlKey });
  }
  return (
    <ArrangementRowFrame
      trackId={track.id}
      trackName={track.name}
      top={row.top}
      height={row.height}
      className="track-header"
      resizeLayer="header"
      isSelected={isSelected}
      isResizing={props.isResizing}
      onClick={select}
      onContextMenu={(event) => {
        // What a menu or a dialog gets that was opened from here arrives here too.
        if (event.currentTarget.contains(event.target as Node)) props.onContextMenu(event, track.id);
      }}
      onFocusChange={props.onFocusChange}
      onResizeStart={props.onResizeStart}
    >
      <TrackItem
        projectId={projectId}
        track={track}
        height={row.clipLaneHeight}
        trackListWidth={trackListWidth}
        isAutomationShown={isAutomationShown}
      />
      {isAutomationShown && <TrackAutomationControls projectId={projectId} track={track} />}
    </ArrangementRowFrame>
  );
});

/** The name is a button for the keyboard's sake: it selects the track, as all does that isn't a control. */
const CONTROLS = "button:not(.track-name), input, [role=slider], .track-automation";

function isOnHeaderItself({ currentTarget, target }: MouseEvent): boolean {
  const pressed = target as Element;
  return currentTarget.contains(pressed) && !pressed.closest(CONTROLS);
}
