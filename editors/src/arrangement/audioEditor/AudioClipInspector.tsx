/*
 * Lays out the inspector of an audio clip: its source range, level, edges, actions and grid. It
 * stores nothing itself: values come in through props, and a change leaves through a callback and
 * returns as a new prop. The sections get the same props and decide for themselves what to
 * disable, mostly by hasClip. Number fields hold what is typed until it is committed, so callbacks
 * get finished values rather than keystrokes.
 */
import type { AudioSourceWindowMetrics } from "@corvane/page/appState";
import {
  InspectorActionButton,
  InspectorHeaderAction,
  InspectorSection,
  InspectorSelectField,
  SegmentedGroup,
} from "@corvane/page/ui";
import { InspectorPanel, InspectorPanelHeader, InspectorStatusNote } from "@corvane/page/ui/panels";
import { AUDIO_CLIP_GAIN_MAX_DB, AUDIO_CLIP_GAIN_MIN_DB, AUDIO_CLIP_TIME_EPSILON_SECONDS } from "@corvane/project-ops";
import { gridOptions } from "../../music/gridValues.ts";
import { AudioClipNumberField } from "./AudioClipNumberField.tsx";
import { formatSecondsFixed1, formatSecondsFixed3, MIN_INSPECTOR_CROSSFADE_SECONDS } from "./clipView.ts";

/**
 * Serves both with and without an open clip. Without one the values are still required, but they
 * are placeholders behind disabled controls.
 */
export interface AudioClipInspectorProps {
  readonly hasClip: boolean;
  /** Otherwise there is a clip to select. */
  readonly isTrackEmpty?: boolean;
  readonly clipName: string;
  /**
   * Limited to the five numbers used here: three to show, and two that bound the Start and
   * Duration fields.
   */
  readonly source: Pick<
    AudioSourceWindowMetrics,
    "startSeconds" | "durationSeconds" | "endSeconds" | "latestStartSeconds" | "longestDurationSeconds"
  >;
  readonly gainDb: number;
  readonly reversed: boolean;
  readonly fadeInSeconds: number;
  readonly fadeOutSeconds: number;
  /** With the clip that follows at once; its duration is 0 while there is none. */
  readonly crossfade: OutgoingCrossfade | null;
  /**
   * Null unless the previous clip crossfades into this one. A longer one than the time epsilon
   * takes over from the fade in.
   */
  readonly incomingCrossfade: IncomingCrossfade | null;
  /** The grid, in beats. */
  readonly quantization: number;
  readonly canSplit: boolean;
  readonly normalizeBusy?: boolean;
  readonly normalizeStatus?: string | null;
  /**
   * The result is unknown so that a promise can be returned: the number field keeps the typed text
   * until it settles, then shows the stored value again. The other number callbacks work the same
   * way.
   */
  readonly onSourceStartChange: (seconds: number) => unknown;
  readonly onSourceDurationChange: (seconds: number) => unknown;
  readonly onGainChange: (db: number) => unknown;
  readonly onFadeInChange: (seconds: number) => unknown;
  readonly onFadeOutChange: (seconds: number) => unknown;
  readonly onCrossfadeChange: (seconds: number) => unknown;
  readonly onReverseChange: (reversed: boolean) => void;
  /**
   * When absent, the Normalize button is disabled and its reason says that the function isn't
   * available yet.
   */
  readonly onNormalize?: () => void;
  readonly onResetSourceRange: () => void;
  readonly onDuplicate: () => void;
  readonly onSplit: () => void;
  readonly onGridSizeChange: (beats: number) => void;
}

/**
 * A duration of 0 means that a crossfade is possible but not in use; the switch is then shown with
 * "Fade out" pressed.
 */
interface OutgoingCrossfade {
  readonly nextClipName: string;
  readonly durationSeconds: number;
  readonly maxDurationSeconds: number;
}

interface IncomingCrossfade {
  readonly previousClipName: string;
  readonly durationSeconds: number;
}

/**
 * Given as the reason wherever a missing clip disables a control, and checked before more specific
 * reasons, which would make no sense without a clip.
 */
const NO_CLIP = "Import or select an audio clip first";
const WHOLE_SOUND =
  "This clip plays its whole sound. Trim its front to begin later, or make it shorter to choose another part.";

/** The numbers of an audio clip, and what can be done with it as a whole. */
export function AudioClipInspector(props: AudioClipInspectorProps) {
  // The Grid field below is the one control that ignores hasClip, because its value isn't part of
  // a clip.
  const { quantization, normalizeBusy = false, onGridSizeChange } = props;
  const header = <InspectorPanelHeader {...describeClip(props)} />;
  return (
    <div className="audio-inspector" aria-busy={normalizeBusy}>
      <InspectorPanel label="Audio clip inspector" header={header}>
        <SourceSection {...props} />
        <LevelSection {...props} />
        <EdgesSection {...props} />
        <ClipSection {...props} />
        <InspectorSelectField
          label="Grid"
          tooltip="Grid for audio clip editing"
          ariaLabel="Grid size"
          value={quantization}
          options={gridOptions(quantization)}
          onChange={onGridSizeChange}
        />
      </InspectorPanel>
    </div>
  );
}

/**
 * Gives the header's three texts. Without a clip, an omitted isTrackEmpty counts as true, so the
 * advice is to import rather than to select.
 */
function describeClip({ hasClip, isTrackEmpty = true, clipName, source }: AudioClipInspectorProps) {
  if (hasClip) {
    // Start and end go through the same formatter as the duration, so header and fields agree in
    // their digits. A blank clip name falls back to "Audio clip".
    const range = [source.startSeconds, source.endSeconds].map(formatSecondsFixed3).join("–");
    return {
      title: clipName.trim() || "Audio clip",
      subtitle: `${formatSecondsFixed3(source.durationSeconds)} s selected`,
      hint: `Source ${range} seconds`,
    };
  }
  return isTrackEmpty
    ? {
        title: "No audio clip",
        subtitle: "Empty track",
        hint: "Import, record, or ask the agent to generate audio to begin editing",
      }
    : { title: "No clip selected", subtitle: "Select one to edit it", hint: "Select a clip in the arrangement" };
}

/**
 * Start slides the played window within the file and Duration changes its length; each has its own
 * callback.
 */
function SourceSection(props: AudioClipInspectorProps) {
  const { hasClip, source, onResetSourceRange, onSourceStartChange, onSourceDurationChange } = props;
  const reset = (
    <InspectorHeaderAction
      label="Reset"
      title="Reset to the full source range"
      disabled={!hasClip}
      disabledReason={NO_CLIP}
      onClick={onResetSourceRange}
    />
  );
  // Start is disabled when its latest value is within the epsilon of 0, as the window then has no
  // room to slide. Duration can't reach 0: its minimum is the epsilon. Its maximum is raised to at
  // least that too, so a longest duration of 0, as without a clip, doesn't put the maximum below
  // the minimum.
  return (
    <InspectorSection title="Source" headerAction={reset}>
      <AudioClipNumberField
        label="Start"
        unit="s"
        value={source.startSeconds}
        min={0}
        max={source.latestStartSeconds}
        step={0.001}
        disabled={!hasClip || source.latestStartSeconds <= AUDIO_CLIP_TIME_EPSILON_SECONDS}
        disabledReason={hasClip ? WHOLE_SOUND : NO_CLIP}
        onCommit={onSourceStartChange}
      />
      <AudioClipNumberField
        label="Duration"
        unit="s"
        value={source.durationSeconds}
        min={AUDIO_CLIP_TIME_EPSILON_SECONDS}
        max={Math.max(AUDIO_CLIP_TIME_EPSILON_SECONDS, source.longestDurationSeconds)}
        step={0.001}
        disabled={!hasClip}
        onCommit={onSourceDurationChange}
      />
    </InspectorSection>
  );
}

function LevelSection(props: AudioClipInspectorProps) {
  const { hasClip, gainDb, normalizeBusy = false, normalizeStatus, onNormalize, onGainChange } = props;
  // While the analysis runs, the label changes to "Analyzing" and the button is disabled, which
  // prevents a second start. No reason is given in that case, since the label tells it.
  const normalize = (
    <InspectorHeaderAction
      label={normalizeBusy ? "Analyzing" : "Normalize"}
      title="Peak Normalize to -1 dBFS"
      disabled={!hasClip || normalizeBusy || !onNormalize}
      disabledReason={hasClip ? (onNormalize ? undefined : "Peak Normalize is not available yet") : NO_CLIP}
      onClick={() => onNormalize?.()}
    />
  );
  // The gain stays editable during the analysis. The note appears just while there is a status
  // text.
  return (
    <InspectorSection title="Level" headerAction={normalize}>
      <AudioClipNumberField
        label="Gain"
        unit="dB"
        value={gainDb}
        min={AUDIO_CLIP_GAIN_MIN_DB}
        max={AUDIO_CLIP_GAIN_MAX_DB}
        step={0.1}
        disabled={!hasClip}
        format={formatSecondsFixed1}
        onCommit={onGainChange}
      />
      {normalizeStatus && <InspectorStatusNote>{normalizeStatus}</InspectorStatusNote>}
    </InspectorSection>
  );
}

/**
 * The front edge has a fade in, which an incoming crossfade can override. The back edge has either
 * a fade out or a crossfade, with a switch between them if a next clip allows it.
 */
function EdgesSection(props: AudioClipInspectorProps) {
  const { hasClip, source, fadeInSeconds, fadeOutSeconds, crossfade, incomingCrossfade } = props;
  // Without an incoming crossfade the length counts as 0. Comparing with the epsilon instead of 0
  // keeps a tiny remainder from disabling the fade in. When this is true incomingCrossfade can't
  // be null, which the non-null assertion below relies on.
  const isFadedInto = (incomingCrossfade?.durationSeconds ?? 0) > AUDIO_CLIP_TIME_EPSILON_SECONDS;
  // The null check comes first so that TypeScript knows crossfade is set in the branch that draws
  // its field.
  const isCrossfading = crossfade !== null && crossfade.durationSeconds > AUDIO_CLIP_TIME_EPSILON_SECONDS;
  // The crossfade and fade out fields take turns in the same place. Their different keys make
  // React mount a new field on a switch, so text typed for one can't end up in the other.
  return (
    <InspectorSection title="Edges">
      <AudioClipNumberField
        label="Fade in"
        unit="s"
        value={fadeInSeconds}
        min={0}
        max={source.durationSeconds}
        step={0.001}
        disabled={!hasClip || isFadedInto}
        onCommit={props.onFadeInChange}
      />
      {isFadedInto && (
        <p className="audio-inspector-note">Crossfade from {incomingCrossfade!.previousClipName} overrides fade in.</p>
      )}
      {crossfade && <TransitionSwitch {...props} crossfade={crossfade} isCrossfading={isCrossfading} />}
      {isCrossfading ? (
        <AudioClipNumberField
          key="crossfade"
          label={`Crossfade to ${crossfade.nextClipName}`}
          unit="s"
          value={crossfade.durationSeconds}
          min={0}
          max={crossfade.maxDurationSeconds}
          step={0.001}
          disabled={!hasClip || crossfade.maxDurationSeconds <= 0}
          onCommit={props.onCrossfadeChange}
        />
      ) : (
        <AudioClipNumberField
          key="fade-out"
          label="Fade out"
          unit="s"
          value={fadeOutSeconds}
          min={0}
          max={source.durationSeconds}
          step={0.001}
          disabled={!hasClip}
          onCommit={props.onFadeOutChange}
        />
      )}
    </InspectorSection>
  );
}

/**
 * Replaces the nullable crossfade of the inspector's props with a required one, since the switch
 * isn't drawn without it.
 */
type TransitionSwitchProps = Pick<AudioClipInspectorProps, "hasClip" | "fadeOutSeconds" | "onCrossfadeChange"> & {
  readonly crossfade: OutgoingCrossfade;
  readonly isCrossfading: boolean;
};

function TransitionSwitch(props: TransitionSwitchProps) {
  const { hasClip, fadeOutSeconds, crossfade, isCrossfading, onCrossfadeChange } = props;
  const { nextClipName, maxDurationSeconds } = crossfade;
  // A new crossfade starts as long as the present fade out, but no shorter than the inspector's
  // minimum and no longer than there is room for. The room wins: a fade out of 0.5 s gives 0.5
  // with 2 s of room, but 0.3 with 0.3 s.
  const firstDuration = Math.min(maxDurationSeconds, Math.max(fadeOutSeconds, MIN_INSPECTOR_CROSSFADE_SECONDS));
  // Clicking the side already in use writes nothing, so it adds no needless edit. Going back to
  // the fade out commits a crossfade of 0, and "Crossfade" is disabled when there is no room for
  // one.
  return (
    <SegmentedGroup label={`End transition to ${nextClipName}`}>
      <button
        type="button"
        aria-label={`Use fade out before ${nextClipName}`}
        aria-pressed={!isCrossfading}
        disabled={!hasClip}
        onClick={() => isCrossfading && onCrossfadeChange(0)}
      >
        Fade out
      </button>
      <button
        type="button"
        aria-label={`Use crossfade to ${nextClipName}`}
        aria-pressed={isCrossfading}
        disabled={!hasClip || maxDurationSeconds <= 0}
        onClick={() => !isCrossfading && onCrossfadeChange(firstDuration)}
      >
        Crossfade
      </button>
    </SegmentedGroup>
  );
}

/**
 * Actions on the clip as a whole. Reverse sends the opposite of the state shown, while the other
 * two pass no value.
 */
function ClipSection(props: AudioClipInspectorProps) {
  const { hasClip, reversed, canSplit, onReverseChange, onDuplicate, onSplit } = props;
  // Split has two reasons for being disabled, and the missing clip goes first: a hint to move the
  // playhead helps just when there is a clip to move it into.
  return (
    <InspectorSection title="Clip">
      <InspectorActionButton
        label="Reverse"
        icon="arrow-left"
        title={reversed ? "Disable reverse playback" : "Reverse clip playback"}
        active={reversed}
        disabled={!hasClip}
        disabledReason={NO_CLIP}
        onClick={() => onReverseChange(!reversed)}
      />
      <InspectorActionButton
        label="Duplicate"
        icon="copy"
        title="Duplicate clip after current"
        disabled={!hasClip}
        disabledReason={NO_CLIP}
        onClick={onDuplicate}
      />
      <InspectorActionButton
        label="Split at playhead"
        icon="split"
        title="Split clip at playhead"
        disabled={!hasClip || !canSplit}
        disabledReason={hasClip ? "Move the playhead inside the clip to split" : NO_CLIP}
        onClick={onSplit}
      />
    </InspectorSection>
  );
}
