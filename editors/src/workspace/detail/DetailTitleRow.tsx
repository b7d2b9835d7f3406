/*
 * Shows the names of the chosen track and clip beside the switch for the panel's views, and
 * decides whether that switch has room. A copy of the labels, hidden from screen readers, is
 * measured for this: the switch itself loses its full width once it is collapsed, so it couldn't
 * tell when to unfold again.
 */
import { selectionStore } from "@corvane/page/appState";
import { useClip, useTrack } from "@corvane/page/project/read";
import { trackStyle } from "@corvane/page/theme";
import { useRef } from "react";
import { useMeasuredSize } from "../../timeline/scroll/useMeasuredSize.ts";
import { DETAIL_VIEW_ENTRIES, DetailViewSwitch } from "./DetailViewSwitch.tsx";

/** In pixels: what must remain of the names beside the whole switch. */
const NAMES_WIDTH = 36;

/** Whose sound and which clip the panel shows, and the choice of what it shows of them. */
export function DetailTitleRow() {
  const row = useRef<HTMLDivElement>(null);
  const wholeSwitch = useRef<HTMLDivElement>(null);
  const available = useMeasuredSize(row)?.width;
  const needed = useMeasuredSize(wholeSwitch)?.width;
  // With labels 200 wide, a row of 235 collapses the switch and one of 236 keeps it whole. Until
  // both are measured it stays whole.
  const isNarrow = available !== undefined && needed !== undefined && available < needed + NAMES_WIDTH;
  return (
    <div ref={row} className="detail-title" data-tools="">
      <ShownNames />
      <span className="grow" />
      <DetailViewSwitch collapsed={isNarrow} />
      <div ref={wholeSwitch} className="bed fill detail-switch-measure" aria-hidden>
        {DETAIL_VIEW_ENTRIES.map(({ value, label }) => (
          <span key={value}>{label}</span>
        ))}
      </div>
    </div>
  );
}

function ShownNames() {
  const track = useTrack(selectionStore.use.trackId());
  const clip = useClip(selectionStore.use.activeClipId());
  if (!track) return null;
  const trackName = track.name || "Untitled track";
  // The active clip may lie on another track than the chosen one. Then, as with an empty name, the
  // track's name stands alone.
  const clipName = clip?.trackId === track.id ? clip.name : "";
  return (
    <>
      <i className="detail-mark" style={trackStyle(track.colorIndex ?? 0)} />
      {clipName ? (
        <>
          <span className="cut label" title={trackName}>
            {trackName}
          </span>
          <span className="label">/</span>
          <span className="cut" title={clipName}>
            {clipName}
          </span>
        </>
      ) : (
        <span className="cut" title={trackName}>
          {trackName}
        </span>
      )}
    </>
  );
}
