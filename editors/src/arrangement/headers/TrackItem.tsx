/*
 * Draws one track's row in the track list, in a compact or a full layout that the row's height
 * decides. The mixer hook gives the levels, the toggles' states and their handlers, so the row
 * itself keeps just a count of rename requests and the last press. The options menu raises that
 * count, which puts the name field in place of the name button until the field closes and sets it
 * back to 0. A press is kept on its way down and judged when a drag starts, and only then are the
 * track's notes made into a file.
 */
import { shellStore } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { getSelectedTrackIds, selectTrack } from "@corvane/page/project/read";
import { trackAccent, trackFill, trackStyle } from "@corvane/page/theme";
import { IconButton } from "@corvane/page/ui";
import { isAudioTrack, type TrackRecord } from "@corvane/project-ops";
import { memo, type PointerEvent, useRef, useState } from "react";
import { stopWritingTrack } from "../../automation/index.ts";
import { mixerToggleClassName, PanSlider, TrackOutputMeter, useTrackMixer, VolumeSlider } from "../../mixer/index.ts";
import { arrangementLayoutStore } from "../layout/arrangementLayoutSlice.ts";
import { COMPACT_ROW_HEIGHT } from "../layout/trackRows.ts";
import { revealAutomation } from "./automation/laneEdits.ts";
import { beginTrackMidiDrag, mayBeginTrackDrag } from "./midiDrag.ts";
import { TrackInstrument } from "./TrackInstrument.tsx";
import { TrackNameField } from "./TrackNameField.tsx";
import { TrackOptionsMenu } from "./TrackOptionsMenu.tsx";

/** In a compact header, the pan has room only in a list this wide. */
const COMPACT_PAN_LIST_WIDTH = 280;

interface TrackItemProps {
  readonly projectId: string;
  readonly track: TrackRecord;
  readonly height: number;
  /**
   * Matters to a compact row alone, where it decides whether the pan is drawn.
   */
  readonly trackListWidth: number;
  readonly isAutomationShown: boolean;
}

/** Stays as it is when its row only moves, as all do below a track that comes or goes. */
export const TrackItem = memo(function TrackItem(props: TrackItemProps) {
  const { projectId, track, height, trackListWidth, isAutomationShown } = props;
  const { id: trackId, name, colorIndex = 0 } = track;
  // On the whole row, another colour would have all that is in it styled anew.
  const fillColor = trackFill(colorIndex);
  const mixer = useTrackMixer(trackId);
  /** How often another name was asked for since the field for it is open. */
  const [renameRequests, setRenameRequests] = useState(0);
  // The first request makes the count 1 and opens the field. A second makes it 2, which leaves the
  // field open but runs its focus effect again, as a plain true would not.
  const isRenaming = renameRequests > 0;
  // The drag event's target is the draggable row, not what was pressed inside it, so the press has
  // to be remembered. A ref does that without another render.
  const press = useRef<PointerEvent | null>(null);
  // A row of exactly this height gets the full layout.
  const isCompact = height < COMPACT_ROW_HEIGHT;
  const isAudio = isAudioTrack(track);
  // Audio tracks are left out, and so is a row whose name is being edited, where a drag of the
  // mouse should select text. Without the desktop bridge there is nothing to store the file, so
  // the row isn't draggable at all.
  const canDrag = !isAudio && !isRenaming && desktopBridge()?.dragMidiFileSync !== undefined;

  // The layout changes first, since the scrolling in revealAutomation waits one frame for the
  // lanes' rows to be there. Hiding the lanes also ends the writing on this track.
  function toggleAutomation() {
    if (projectId) arrangementLayoutStore.getState().setTrackAutomationVisible(projectId, trackId, !isAutomationShown);
    if (isAutomationShown) stopWritingTrack(trackId);
    else revealAutomation(trackId);
    // On the only selected track, a chosen clip stays so.
    if (getSelectedTrackIds().some((id) => id !== trackId)) selectTrack(trackId);
  }

  // Made once and placed by one of two branches below: beside the name in a compact row, or in the
  // second line of a full one.
  const volume = (
    <VolumeSlider
      {...mixer.volumeGesture}
      variant="header"
      fillColor={fillColor}
      value={mixer.displayVolume}
      ariaLabel={`${name} volume`}
      disabled={mixer.volumeBlocked}
      automationPresence={mixer.volumePresence}
      onReenableAutomation={mixer.reenableVolumeAutomation}
    />
  );
  // In a compact row, a list 279 wide leaves this out and one 280 wide shows it. A full row shows
  // it at any width.
  const pan = (
    <PanSlider
      {...mixer.panGesture}
      variant="header"
      fillColor={fillColor}
      value={mixer.displayPan}
      ariaLabel={`${name} pan`}
      disabled={mixer.panBlocked}
      automationPresence={mixer.panPresence}
      onReenableAutomation={mixer.reenablePanAutomation}
    />
  );
  // Names what the next press does, not the present state, which aria-pressed tells.
  const verb = isAutomationShown ? "Hide" : "Show";
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: what can be dragged out is also in the track's menu.
    <div
      className="track-main"
      data-compact={isCompact || undefined}
      style={{ height }}
      draggable={canDrag}
      // The sliders keep their presses to themselves.
      onPointerDownCapture={(event) => {
        // The capture phase reaches the row before the control under the pointer, so a control
        // that stops the event can't keep it from being noted here.
        press.current = event;
      }}
      onDragStart={(event) => {
        // Cancelling here keeps a drag that began on a slider or button from taking the whole
        // track along. beginTrackMidiDrag may still cancel one that passes, when there is no file
        // to give.
        if (!press.current || !mayBeginTrackDrag(press.current)) event.preventDefault();
        else beginTrackMidiDrag(track, event);
      }}
    >
      <i className="track-strip" style={trackStyle(colorIndex)} />
      <div className="track-rows">
        <div>
          {isRenaming ? (
            <TrackNameField track={track} requests={renameRequests} onClose={() => setRenameRequests(0)} />
          ) : (
            <button
              type="button"
              className="track-name cut"
              // From a track, the arrow keys go on to its clips.
              data-editor-keys=""
              title={name}
              onDoubleClick={() => shellStore.getState().showDetailView("device")}
            >
              {name}
            </button>
          )}
          {isCompact && volume}
          {isCompact && trackListWidth >= COMPACT_PAN_LIST_WIDTH && pan}
          <TrackOptionsMenu track={track} onRename={() => setRenameRequests((count) => count + 1)} />
          {!isCompact && (
            <>
              <IconButton
                size="row"
                icon="automation"
                className="track-extra"
                label={`${verb} automation lanes for ${name}`}
                title={`${verb} automation lanes`}
                aria-pressed={isAutomationShown}
                onClick={toggleAutomation}
              />
              <HeaderToggle kind="arm" isOn={mixer.armed} onToggle={mixer.toggleArm} />
            </>
          )}
          <HeaderToggle kind="mute" isOn={mixer.muted} onToggle={mixer.toggleMute} />
          <HeaderToggle kind="solo" isOn={mixer.solo} onToggle={mixer.toggleSolo} />
        </div>
        {!isCompact && (
          <div>
            {isAudio ? <span className="track-kind">Audio</span> : <TrackInstrument track={track} />}
            {volume}
            {pan}
          </div>
        )}
      </div>
      <TrackOutputMeter trackId={trackId} color={trackAccent(colorIndex)} compact={isCompact} />
    </div>
  );
});

/**
 * The letter shown on each button, then the words for its tooltip and for screen readers, to which
 * a single letter would say little.
 */
const TOGGLES = {
  arm: ["R", "Arm for recording"],
  mute: ["M", "Mute"],
  solo: ["S", "Solo"],
} as const;

interface HeaderToggleProps {
  readonly kind: keyof typeof TOGGLES;
  readonly isOn: boolean;
  readonly onToggle: () => void;
}

/**
 * Keeps no state of its own: the press goes to the mixer's handler, and the new look comes back
 * through isOn.
 */
function HeaderToggle({ kind, isOn, onToggle }: HeaderToggleProps) {
  const [letter, title] = TOGGLES[kind];
  return (
    <button
      type="button"
      className={mixerToggleClassName(kind)}
      title={title}
      aria-label={title}
      aria-pressed={isOn}
      onClick={onToggle}
    >
      {letter}
    </button>
  );
}
