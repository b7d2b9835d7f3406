/*
 * Draws the controls beside a track's automation lanes, then a last row that adds a lane and sets
 * the track's automation mode. The lanes and the mode come from the project, while the choice to
 * write a lane is kept in the recording store under the key of the lane's target. Edits go out as
 * promises whose failures end in a warning, and the rows change when the stores do. A lane is
 * shown as writing only when it is chosen, enabled and on a track whose mode isn't read.
 */
import { setTrackAutomationMode } from "@corvane/page/project/edit";
import { useAutomationLanes, useTrackAutomationMode } from "@corvane/page/project/read";
import { trackStyle } from "@corvane/page/theme";
import { Button, DropdownSelect, IconButton, usePlatformAdapter } from "@corvane/page/ui";
import type { AutomationLaneRecord, TrackRecord } from "@corvane/project-ops";
import { automationTargetDisplayName } from "@corvane/sound-catalog";
import { useMemo } from "react";
import {
  AddAutomationMenu,
  AUTOMATION_LANE_HEIGHT,
  type AutomationTargetOption,
  automationRecordingStore,
  automationTargetKey,
  deleteAutomationLane,
  findLaneForTargetOption,
  isLaneEnabled,
  laneContext,
  makeLaneRecordable,
  saveRecordedLanes,
  setAutomationLaneEnabled,
  setAutomationWriteEnabled,
} from "../../../automation/index.ts";
import { mixerToggleClassName } from "../../../mixer/index.ts";
import { ADD_AUTOMATION_ROW_HEIGHT } from "../../layout/trackRows.ts";
import { useLanePlaces } from "../../layout/useLanePlaces.ts";
import { useWarning, type Warn } from "../../useWarning.ts";
import { addAutomationTarget, laneControlElementId, retargetAutomationLane, trackTargetOptions } from "./laneEdits.ts";

const MODES = [
  { value: "read", label: "Read" },
  { value: "touch", label: "Touch" },
  { value: "latch", label: "Latch" },
  { value: "write", label: "Write" },
] as const;
/**
 * Taken from the list above, so a mode added there is accepted here as well.
 */
type Mode = (typeof MODES)[number]["value"];

interface TrackAutomationControlsProps {
  readonly projectId: string;
  readonly track: TrackRecord;
}

/** One row beside each of the track's lanes, and one for another lane. */
export function TrackAutomationControls({ projectId, track }: TrackAutomationControlsProps) {
  const { id: trackId, name } = track;
  const lanes = useAutomationLanes(trackId);
  // A place may have no lane. It still gets an empty row of the same height, so that the rows
  // after it stay level with their lanes.
  const places = useLanePlaces(trackId, lanes);
  const mode = useTrackAutomationMode(trackId);
  const warn = useWarning();
  const adapter = usePlatformAdapter();
  const options = useMemo(() => trackTargetOptions(track), [track]);
  // Keys of the targets that already have a lane on this track. Both kinds of menu get them, the
  // one that adds and the one that changes a lane's target.
  const usedKeys = useMemo(
    () => new Set(options.filter((option) => findLaneForTargetOption(lanes, option)).map(({ key }) => key)),
    [options, lanes],
  );
  // The menus answer with a key, but the edits need the whole option. A key that is no longer
  // among the options does nothing.
  const withOption = (edit: (option: AutomationTargetOption) => void) => (key: string) => {
    const option = options.find((each) => each.key === key);
    if (option) edit(option);
  };
  // The mode is sent off without waiting, and the check for a lane to record into goes by the
  // lanes of this render.
  function chooseMode(next: Mode) {
    setTrackAutomationMode(trackId, next).catch((error) => warn(error, "Could not change automation mode"));
    // Reading records nothing, and one enabled lane chosen for writing is enough, so neither case
    // needs the hint.
    if (next === "read" || lanes.some((lane) => isWriteChosen(lane, track))) return;
    // The advice fits what is there: with two lanes and none chosen it points to “Write”, and with
    // no lanes it starts at “Add automation”.
    const step =
      lanes.length > 0 ? "Press “Write” beside a lane" : "Choose “Add automation”, then “Write” beside the lane";
    adapter.notify("info", `“${name}” has no lane to record into yet. ${step}.`);
  }
  return (
    <div className="track-automation" style={trackStyle(track.colorIndex ?? 0)}>
      {places.map(({ id, lane }) =>
        lane ? (
          <LaneControls
            key={id}
            projectId={projectId}
            track={track}
            lane={lane}
            options={options}
            usedKeys={usedKeys}
            warn={warn}
            onSelect={withOption((option) => void retargetAutomationLane(track, id, option, warn))}
          />
        ) : (
          <div key={id} style={{ height: AUTOMATION_LANE_HEIGHT }} />
        ),
      )}
      <div id={laneControlElementId(`new-${trackId}`)} style={{ height: ADD_AUTOMATION_ROW_HEIGHT }}>
        <AddAutomationMenu
          label="Add automation"
          mode="add"
          options={options}
          usedKeys={usedKeys}
          onSelect={withOption((option) => void addAutomationTarget(track, option, warn))}
        />
        <span className="grow" />
        <DropdownSelect label={`${name} automation mode`} value={mode} options={MODES} onSelect={chooseMode} />
      </div>
    </div>
  );
}

/**
 * Reads the store once, which suits a handler but would not redraw a component. LaneControls
 * subscribes for that. A disabled lane counts as not chosen even if its target still is.
 */
function isWriteChosen(lane: AutomationLaneRecord, track: TrackRecord): boolean {
  const targetKey = automationTargetKey(lane.target, laneContext(lane, track));
  return isLaneEnabled(lane) && automationRecordingStore.getState().isAutomationWriteEnabled(targetKey);
}

interface LaneControlsProps extends TrackAutomationControlsProps {
  readonly lane: AutomationLaneRecord;
  readonly options: readonly AutomationTargetOption[];
  readonly usedKeys: ReadonlySet<string>;
  /**
   * Passed down from the parent, so that all the rows warn through the same hook.
   */
  readonly warn: Warn;
  readonly onSelect: (key: string) => void;
}

function LaneControls({ projectId, track, lane, options, usedKeys, warn, onSelect }: LaneControlsProps) {
  const context = laneContext(lane, track);
  const label = automationTargetDisplayName(lane.target, context);
  // Made from the target and its context, not from the lane's id, so it changes when the lane gets
  // another target. The same key marks the menu's selected option and finds the write choice.
  const targetKey = automationTargetKey(lane.target, context);
  const isEnabled = isLaneEnabled(lane);
  const mode = useTrackAutomationMode(track.id);
  // The selector answers a boolean, so the row is drawn again for this store only when its own
  // choice changes.
  const isChosen = automationRecordingStore((state) => state.isAutomationWriteEnabled(targetKey));
  // A chosen lane on a track in read mode is false here: the button looks unpressed, and a press
  // begins writing instead of ending it.
  const isWriting = isChosen && isEnabled && mode !== "read";
  const verb = isEnabled ? "Disable" : "Enable";
  const failChange = (error: unknown) => warn(error, "Could not change automation lane");
  // The choice is noted at once, while making the lane recordable takes its time. It gets the mode
  // too, since a lane can be chosen under read, where nothing would be written yet.
  function beginWriting() {
    setAutomationWriteEnabled(targetKey, true);
    makeLaneRecordable(projectId, lane, mode).catch(failChange);
  }
  return (
    <div
      id={laneControlElementId(lane.id)}
      className="automation-lane-controls"
      data-beside-clips="An automation lane was clicked last, and no clip. Click that first. The bin beside the lane's name deletes the lane."
      style={{ height: AUTOMATION_LANE_HEIGHT }}
    >
      <AddAutomationMenu
        label={label}
        options={options}
        selectedKey={targetKey}
        usedKeys={usedKeys}
        onSelect={onSelect}
      />
      <Button
        variant="ghost"
        size="row"
        title={`${verb} automation lane`}
        aria-label={`${verb} ${label} automation`}
        aria-pressed={isEnabled}
        data-testid="automation-lane-enabled"
        onClick={() => void setAutomationLaneEnabled(projectId, lane.id, !isEnabled).catch(failChange)}
      >
        {isEnabled ? "Enabled" : "Disabled"}
      </Button>
      <IconButton
        size="row"
        icon="trash-2"
        className="delete"
        label={`Delete ${label} automation`}
        data-testid="automation-lane-delete"
        onClick={() => {
          // Comes before the deletion, while the lane is still there to take what was recorded.
          // The test on the id leaves the recordings of other lanes alone.
          saveRecordedLanes(({ id }) => id === lane.id);
          deleteAutomationLane(projectId, lane.id).catch((error) => warn(error, "Could not delete automation lane"));
        }}
      />
      <button
        type="button"
        className={`${mixerToggleClassName("arm")} write`}
        title="Record what is moved by hand while the song plays"
        aria-label={`Write ${label} automation`}
        aria-pressed={isWriting}
        data-testid="automation-lane-write"
        onClick={() => (isWriting ? setAutomationWriteEnabled(targetKey, false) : beginWriting())}
      >
        Write
      </button>
    </div>
  );
}
