/*
 * Renders the detail panel of the selected audio track and turns what is done there into project
 * edits. AudioClipEditor picks between three views: a notice without a track, OpenClip for an
 * editable clip on that track, and NoClip with an import button. OpenClip works out the file's
 * length, the view and a running drag, and hands them to the inspector and the source editor.
 * Changed numbers go through runEdit, which gets a function that builds operations from the clip
 * rather than finished operations. Duplicate and split bypass that path, so they run the waiting
 * edits first.
 */
import "./audioEditor.css";
import {
  type AudioSourceWindowMetrics,
  audioSourceWindowMetrics,
  getAppView,
  selectionStore,
} from "@corvane/page/appState";
import { queueProjectMetadataUpdate, requireAcceptedChange } from "@corvane/page/project/core";
import {
  duplicateClip,
  setAudioSourceDurationOps,
  setAudioSourceStartOps,
  splitClip,
} from "@corvane/page/project/edit";
import { useAppViewSelector, useClip, useTrack, useTrackClips } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { Button, DetailEmptyState, formatCommandShortcut, usePlatformAdapter } from "@corvane/page/ui";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import {
  type AudioClipStateV1,
  buildAudioClipFadeOps,
  buildAudioClipGainOps,
  buildAudioClipResetSourceOps,
  buildAudioClipReverseOps,
  type ClipRecord,
  maximumCenteredCrossfadeSeconds,
  normalizeAudioProjectTempo,
  type ProjectOperation,
  setAudioClipCrossfade,
  sourceWindowEnd,
  type TrackRecord,
} from "@corvane/project-ops";
import { useRef } from "react";
import { useAudioImport } from "../../media/index.ts";
import { usePianoRollLayout } from "../../pianoRoll/model/layout/usePianoRollLayout.ts";
import { runWaitingAudioClipEdits } from "../clips/AudioClipEditQueue.ts";
import { findAdjacentAudioClips } from "../clips/clipNeighbours.ts";
import { useWarning } from "../useWarning.ts";
import { usePeakCacheEntry } from "../waveform/usePeakCacheEntry.ts";
import type { AudioEditMode } from "./AudioClipEditorHeader.tsx";
import { AudioClipInspector, type AudioClipInspectorProps } from "./AudioClipInspector.tsx";
import { SourceEditor } from "./SourceEditor.tsx";
import { type RunAudioClipEdit, useAudioClipEdits } from "./useAudioClipEdits.ts";
import { useSourceDrag } from "./useSourceDrag.ts";
import { useSourceView } from "./useSourceView.ts";

/**
 * Supplied from outside, since the analysis isn't done here. With null in its place the inspector
 * gets no onNormalize and keeps its Normalize button disabled.
 */
export interface AudioNormalize {
  readonly busy: boolean;
  readonly status: string | null;
  /**
   * Takes the clip's id because the host doesn't have to know which clip is open; OpenClip fills
   * it in on the click.
   */
  readonly onNormalize: (clipId: string) => void;
}

interface AudioClipEditorProps {
  readonly editMode?: AudioEditMode;
  readonly normalize?: AudioNormalize | null;
}

/** Takes the piano roll's place for an audio track: what of its file the open clip plays, and how. */
export function AudioClipEditor({ editMode = "trim", normalize = null }: AudioClipEditorProps) {
  // Track and active clip are two separate selections, so the clip can belong to another track.
  // The check on trackId below covers that.
  const track = useTrack(selectionStore.use.trackId());
  const clip = useClip(selectionStore.use.activeClipId());
  const runEdit = useAudioClipEdits();
  const { audioClipInspectorVisible: showsInspector } = usePianoRollLayout();
  // Comes after the hooks above, because React needs the same hooks in the same order on each
  // render, with or without a track.
  if (!track) {
    return (
      <DetailEmptyState
        title="No audio track selected"
        description="Choose an audio track in the arrangement to edit its clips."
        testId="audio-editor-no-track"
      />
    );
  }
  const shared = { track, showsInspector, runEdit, normalize };
  // The key remounts OpenClip when another clip is opened, so a drag, the viewport ref or other
  // local state of the old clip doesn't carry over. A clip of another track is treated like no
  // clip.
  return (
    <div className="audio-editor">
      {isEditable(clip) && clip.trackId === track.id ? (
        <OpenClip key={clip.id} {...shared} clip={clip} editMode={editMode} />
      ) : (
        <NoClip {...shared} />
      )}
    </div>
  );
}

/**
 * Lets OpenClip read audioState without checking it again; isEditable is the guard that grants
 * this type.
 */
type EditableClip = ClipRecord & { readonly audioState: AudioClipStateV1 };

/**
 * Needs an asset, an audio state and a ravoscript that is empty or blank. A missing clip gives
 * false, as the optional chaining yields undefined and short-circuits the rest.
 */
const isEditable = (clip: ClipRecord | undefined): clip is EditableClip =>
  Boolean(clip?.asset && clip.audioState && !clip.ravoscript.trim());

interface SharedProps {
  readonly track: TrackRecord;
  readonly showsInspector: boolean;
  readonly runEdit: RunAudioClipEdit;
  readonly normalize: AudioNormalize | null;
}

interface OpenClipProps extends SharedProps {
  readonly clip: EditableClip;
  readonly editMode: AudioEditMode;
}

/**
 * Joins the stored clip with what is being dragged. The drag needs the source view, and the view
 * needs the file's length, which sets the order of the hooks here.
 */
function OpenClip({ track, clip, editMode, showsInspector, runEdit, normalize }: OpenClipProps) {
  // One ref for the view, the drag and SourceEditor, so that they measure the same element.
  const viewport = useRef<HTMLDivElement>(null);
  const tempo = useTempo();
  const peaks = usePeakCacheEntry(clip.asset?.contentHash);
  // Takes the length from the peaks, else from the asset, else the end of what the clip plays.
  // With neither length known and a source window ending at 5 s, it is 5. Because of the ??
  // operator, a known length of 0 is kept and doesn't fall through to the next source.
  const assetSeconds = Math.max(
    0,
    peaks.entry?.durationSeconds ?? clip.asset?.durationSeconds ?? sourceWindowEnd(clip.audioState),
  );
  const source = useSourceView(assetSeconds, viewport);
  const { drag, begin } = useSourceDrag({ clip, tempo, editMode, source, viewport, runEdit });
  const actions = useInspectorActions(clip, tempo, runEdit);
  const gridSize = useGridSize();
  // During a drag the inspector's numbers follow the preview, though nothing of it is in clip yet.
  // SourceEditor gets the stored clip and the drag separately.
  const audioState = drag?.preview.audioState ?? clip.audioState;
  // The selector reduces the playhead to a boolean, so for an unchanged clip its result changes
  // just when the playhead enters or leaves it, not with each step of playback.
  const canSplit = transportStore(({ playheadPosition }) => isInside(clip, playheadPosition));
  return (
    <>
      {showsInspector && (
        <AudioClipInspector
          {...actions}
          {...gridSize}
          hasClip
          clipName={clip.name}
          source={audioSourceWindowMetrics(audioState, assetSeconds)}
          gainDb={audioState.gainDb}
          reversed={audioState.reversed}
          fadeInSeconds={audioState.fadeInSeconds}
          fadeOutSeconds={audioState.fadeOutSeconds}
          canSplit={canSplit}
          normalizeBusy={normalize?.busy}
          normalizeStatus={normalize?.status}
          onNormalize={normalize ? () => normalize.onNormalize(clip.id) : undefined}
        />
      )}
      <SourceEditor
        clip={clip}
        colorIndex={track.colorIndex ?? 0}
        tempo={tempo}
        editMode={editMode}
        peaks={peaks}
        source={source}
        viewport={viewport}
        drag={drag}
        beginDrag={begin}
        showsRange={!showsInspector}
        runEdit={runEdit}
      />
    </>
  );
}

/**
 * Edits, the drag and the search for neighbours get this normalized tempo, so they convert between
 * beats and seconds alike.
 */
const useTempo = (): number =>
  useAppViewSelector(({ activeCompositionSettings }) => normalizeAudioProjectTempo(activeCompositionSettings.tempo));

/**
 * Both edges are excluded, as a split there would leave a part without length. For a clip at beat
 * 4 that is 4 beats long, 4 and 8 are outside and 4.01 is inside.
 */
const isInside = ({ startBeat, lengthBeats }: ClipRecord, beat: number): boolean =>
  beat > startBeat && beat < startBeat + lengthBeats;

/**
 * Separate from the clip's actions because the grid belongs to the composition: NoClip uses it
 * too, and the grid can be changed with no clip open.
 */
function useGridSize(): Pick<AudioClipInspectorProps, "quantization" | "onGridSizeChange"> {
  const warn = useWarning();
  const projectId = sessionStore.use.projectId();
  // A composition without a stored grid counts as having one of 1 beat.
  const quantization = useAppViewSelector(
    ({ activeCompositionSettings }) => activeCompositionSettings.quantization ?? 1,
  );
  return {
    quantization,
    // Nothing is set locally; the select shows the new grid once the settings hold it. A rejection
    // from the queue or from requireAcceptedChange ends in the warning.
    onGridSizeChange(beats) {
      queueProjectMetadataUpdate(projectId, { quantization: beats })
        .then(requireAcceptedChange)
        .catch((error) => warn(error, "Failed to set grid size"));
    },
  };
}

/**
 * Picks the callbacks by their "on" prefix. A new required callback in AudioClipInspectorProps
 * therefore becomes a type error in useInspectorActions until it is supplied there.
 */
type InspectorActions = Pick<
  AudioClipInspectorProps,
  Extract<keyof AudioClipInspectorProps, `on${string}`> | "crossfade" | "incomingCrossfade"
>;

/**
 * Builds the callbacks and crossfade details for the open clip. The two omitted callbacks come
 * from OpenClip's normalize prop and from useGridSize.
 */
function useInspectorActions(
  clip: EditableClip,
  tempo: number,
  runEdit: RunAudioClipEdit,
): Omit<InspectorActions, "onNormalize" | "onGridSizeChange"> {
  const warn = useWarning();
  const trackClips = useTrackClips(clip.trackId);
  const { previous, next } = findAdjacentAudioClips(trackClips, clip, tempo);
  // The id is enough for the crossfade callback, which looks the neighbour up again when its edit
  // runs.
  const nextId = next?.id;
  /** The edit gets the clip as it is when its turn comes. */
  const edit =
    <Value,>(build: (clip: ClipRecord, value: Value, tempo: number) => readonly ProjectOperation[], failure: string) =>
    (value: Value) =>
      runEdit(clip.id, (current) => build(current, value, tempo), failure);
  // A crossfade is stored on the earlier of its two clips, so the one leading into this clip has
  // to be read from the previous clip.
  const incoming = previous?.audioState?.crossfadeToNext;
  const longest = next ? maximumCenteredCrossfadeSeconds(clip, next) : 0;
  const outgoing = clip.audioState.crossfadeToNext;
  // The stored crossfade may name a clip that is no longer the next one, for instance after a
  // move. It then counts as none, and the inspector gets a duration of 0.
  const hasCrossfade = outgoing !== undefined && outgoing.nextClipId === nextId;
  // A crossfade is offered if there is room for one or if one exists already, so an existing one
  // stays visible even when longest is 0. With 0.5 s of room and none stored, the inspector gets a
  // duration of 0 and a maximum of 0.5; without a next clip it gets null.
  return {
    crossfade:
      next && (hasCrossfade || longest > 0)
        ? {
            nextClipName: next.name,
            durationSeconds: hasCrossfade ? outgoing.durationSeconds : 0,
            maxDurationSeconds: longest,
          }
        : null,
    incomingCrossfade:
      previous && incoming?.nextClipId === clip.id
        ? { previousClipName: previous.name, durationSeconds: incoming.durationSeconds }
        : null,
    onSourceStartChange: edit(setAudioSourceStartOps, "Failed to slip audio source"),
    onSourceDurationChange: edit(setAudioSourceDurationOps, "Failed to trim audio source"),
    onGainChange: edit(buildAudioClipGainOps, "Failed to set clip gain"),
    onFadeInChange: edit(
      (current, fadeInSeconds: number) => buildAudioClipFadeOps(current, { fadeInSeconds }, tempo),
      "Failed to set fade in",
    ),
    onFadeOutChange: edit(
      (current, fadeOutSeconds: number) => buildAudioClipFadeOps(current, { fadeOutSeconds }, tempo),
      "Failed to set fade out",
    ),
    onCrossfadeChange: edit((current, seconds: number) => {
      // Reads the neighbour when the edit's turn comes, so that both clips are equally up to date.
      // If it has been deleted meanwhile, the edit yields no operations.
      const nextNow = getAppView().entities.clips.get(nextId ?? "");
      return nextNow ? setAudioClipCrossfade(current, nextNow, seconds, tempo) : [];
    }, "Failed to set crossfade"),
    onReverseChange: edit(buildAudioClipReverseOps, "Failed to set reverse playback"),
    // Calls runEdit directly, as a reset has no value for the edit helper to pass on.
    onResetSourceRange: () =>
      runEdit(clip.id, (current) => buildAudioClipResetSourceOps(current, tempo), "Failed to reset audio source"),
    onDuplicate() {
      // Edits still waiting in the queue go first. Otherwise a gain entered just before could be
      // missing from the copy.
      runWaitingAudioClipEdits();
      duplicateClip(clip.id).catch((error) => warn(error, "Failed to duplicate audio clip"));
    },
    onSplit() {
      runWaitingAudioClipEdits();
      // Reads the playhead at the click and checks it again, because canSplit dates from the last
      // render and playback may have left the clip since. Outside the clip the click does nothing.
      const beat = readPlayheadBeats();
      if (isInside(clip, beat)) splitClip(clip.id, beat).catch((error) => warn(error, "Failed to split audio clip"));
    },
  };
}

/**
 * Fills the inspector's required source when no clip is open. The zeros are mere placeholders:
 * with hasClip false the header doesn't show them and the fields are disabled.
 */
const NO_SOURCE: AudioSourceWindowMetrics = {
  policy: "source",
  assetDurationSeconds: 0,
  startSeconds: 0,
  durationSeconds: 0,
  endSeconds: 0,
  centerSeconds: 0,
  latestStartSeconds: 0,
  longestDurationSeconds: 0,
};

/**
 * Stands in for callbacks the inspector's props require; their controls are disabled while hasClip
 * is false.
 */
const doNothing = () => {};

/**
 * Keeps the inspector in place with its clip controls disabled, so the layout holds and the grid
 * stays usable. Below it, the text depends on whether the track has clips to select.
 */
function NoClip({ track, showsInspector, normalize }: SharedProps) {
  const isEmpty = useTrackClips(track.id).length === 0;
  const gridSize = useGridSize();
  const adapter = usePlatformAdapter();
  // Import problems surface in two ways: warnings go to the platform's notification, while error
  // is shown as an alert beside the button.
  const { importAudioToTrack, isImporting, error, clearError } = useAudioImport({
    onWarning: (text) => adapter.notify("warn", text),
  });
  // Left out during an import, when the button is disabled and reads "Importing...".
  const shortcut = isImporting ? undefined : formatCommandShortcut("audio.import");
  return (
    <>
      {showsInspector && (
        <AudioClipInspector
          {...gridSize}
          hasClip={false}
          isTrackEmpty={isEmpty}
          clipName=""
          source={NO_SOURCE}
          gainDb={0}
          reversed={false}
          fadeInSeconds={0}
          fadeOutSeconds={0}
          crossfade={null}
          incomingCrossfade={null}
          canSplit={false}
          normalizeBusy={normalize?.busy}
          normalizeStatus={normalize?.status}
          onSourceStartChange={doNothing}
          onSourceDurationChange={doNothing}
          onGainChange={doNothing}
          onFadeInChange={doNothing}
          onFadeOutChange={doNothing}
          onCrossfadeChange={doNothing}
          onReverseChange={doNothing}
          onResetSourceRange={doNothing}
          onDuplicate={doNothing}
          onSplit={doNothing}
        />
      )}
      <DetailEmptyState
        title={isEmpty ? "No audio clip" : "No clip selected"}
        description={
          isEmpty
            ? "Import a WAV, AIFF, FLAC, MP3, or OGG file, arm this track and press Record, or ask the agent to generate audio."
            : "Select a clip in the arrangement to edit its sound."
        }
        testId="audio-editor-no-clip"
        action={
          <>
            {error && <p role="alert">{error}</p>}
            <Button
              icon="upload"
              disabled={isImporting}
              onClick={() => {
                // Clears the last failure before the new import starts, so an old alert isn't
                // taken for the result of this attempt.
                clearError();
                importAudioToTrack(track.id);
              }}
            >
              {isImporting ? "Importing..." : "Import audio"}
              {shortcut && <span className="label">{shortcut}</span>}
            </Button>
          </>
        }
      />
    </>
  );
}
