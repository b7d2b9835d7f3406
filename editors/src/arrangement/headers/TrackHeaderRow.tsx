import "./headers.css";
import { clickSelectTrack, resolveGestureTrackIds } from "@corvane/page/project/read";
import { type MouseEvent, memo } from "react";
import { ArrangementRowFrame } from "../view/ArrangementRowFrame.tsx";
import type { TrackHeaderRowProps } from "../view/arrangementParts.ts";
import { TrackAutomationControls } from "./automation/TrackAutomationControls.tsx";
import { TrackItem } from "./TrackItem.tsx";

/** A track at the left of the arrangement: what it plays, how loud it is, and the controls of its automation lanes. */
export const TrackHeaderRow = memo(function TrackHeaderRow(props: TrackHeaderRowProps) {
  const { projectId, track, row, isAutomationShown, isSelected, trackListWidth } = props;

  function select(event: MouseEvent) {
    const pressed = event.target as Element;
    // The clicks in a menu that was opened from here arrive here too.
    if (!event.currentTarget.contains(pressed)) return;
    // The next keys mean the track that was pressed last, whatever was pressed there.
    if (pressed.closest(CONTROLS)) resolveGestureTrackIds(track.id);
    else clickSelectTrack(track.id, { shiftKey: event.shiftKey, toggleKey: event.metaKey || event.ctrlKey });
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

/** The name is a button for the keyboard's sake. With Shift or Ctrl, it selects several tracks, as all does that isn't a control. */
const CONTROLS = "button:not(.track-name), input, [role=slider], .track-automation";
