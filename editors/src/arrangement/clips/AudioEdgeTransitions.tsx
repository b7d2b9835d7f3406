import "./audioEdgeTransitions.css";
import { DRAG_DISTANCE_PX, useGesture } from "@corvane/page/ui";
import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  buildAudioClipFadeOps,
  type ClipRecord,
  maximumCenteredCrossfadeSeconds,
  type ProjectTempo,
  setAudioClipCrossfade,
} from "@corvane/project-ops";
import { type CSSProperties, type KeyboardEvent, type MouseEvent, useRef, useState } from "react";
import type { AudioClipEdit } from "./AudioClipEditQueue.ts";

const CREATE_HANDLE_INSET_PX = 18;
const KEY_STEP_SECONDS = 0.01;
const LARGE_KEY_STEP_SECONDS = 0.1;
/** A drag that never went further than this has changed nothing. */
const MOVED_SECONDS = 1e-9;

type TransitionKind = "fade-in" | "fade-out" | "crossfade";

interface AudioEdgeTransitionsProps {
  readonly clip: ClipRecord;
  /** The audio clips that touch this one. */
  readonly previousClip?: ClipRecord;
  readonly nextClip?: ClipRecord;
  readonly tempoBpm: number;
  readonly isActive: boolean;
  /** Who has only clicked a handle has pointed at the clip, and the next keys mean it. */
  readonly onClick: (event: MouseEvent) => void;
  /** Ends when the edit is stored or refused. */
  readonly onCommit: (edit: AudioClipEdit) => Promise<void>;
}

interface Draft {
  readonly kind: TransitionKind;
  readonly seconds: number;
}

/** An audio clip's fades and its crossfade into the next clip, as shades with a handle each. */
export function AudioEdgeTransitions(props: AudioEdgeTransitionsProps) {
  const { clip, nextClip, isActive, tempoBpm, onClick, onCommit } = props;
  const layer = useRef<HTMLFieldSetElement>(null);
  /** Shown instead of the clip's own value until that is stored. After a refusal, the clip's own is shown again. */
  const [draft, setDraft] = useState<Draft | null>(null);
  const transitions = readTransitions(props, draft);
  const { duration, incoming, handles } = transitions;

  function commit(change: Draft, edit = buildTransitionEdit(change, nextClip, tempoBpm)) {
    setDraft(change);
    onCommit(edit).finally(() => setDraft((shown) => (shown === change ? null : shown)));
  }

  const beginDrag = useGesture((press) => {
    const kind = (press.target as Element).closest<HTMLElement>("[data-transition]")?.dataset.transition;
    const handle = handles.find((each) => each.kind === kind);
    if (!handle || press.button !== 0) return undefined;
    // As it is on the screen: while the arrangement is zoomed, clips are only stretched.
    const secondsPerPixel = duration / Math.max(1, layer.current?.getBoundingClientRect().width ?? 0);
    let change: Draft | null = null;
    return {
      move({ clientX }) {
        // A trembling click would fade the beginning of the sound.
        if (!change && Math.abs(clientX - press.clientX) < DRAG_DISTANCE_PX) return;
        const way = (clientX - press.clientX) * secondsPerPixel * HANDLE_DIRECTIONS[handle.kind];
        const seconds = Math.min(handle.max, Math.max(0, handle.seconds + way));
        if (!change && Math.abs(seconds - handle.seconds) <= MOVED_SECONDS) return;
        change = { kind: handle.kind, seconds };
        setDraft(change);
      },
      end: () => change && commit(change, unlessCut(clip, buildTransitionEdit(change, nextClip, tempoBpm))),
      cancel: () => setDraft(null),
    };
  });

  function onKeyDown(event: KeyboardEvent, { kind, seconds, max }: TransitionHandle) {
    const wanted = secondsAfterKey(event, seconds, max);
    if (wanted === null) return;
    event.preventDefault();
    event.stopPropagation();
    commit({ kind, seconds: Math.min(max, Math.max(0, wanted)) });
  }

  if (!clip.audioState) return null;
  const share = (seconds: number) => `${Math.min(100, Math.max(0, (seconds / duration) * 100))}%`;
  return (
    <fieldset
      ref={layer}
      className="edge-transitions"
      aria-label={`Audio edge transitions for ${clip.name}`}
      data-active={isActive || undefined}
      data-tools=""
    >
      {transitions.fadeIn > 0 && <i className="fade-in-shade" style={{ width: share(transitions.fadeIn) }} />}
      {transitions.fadeOut > 0 && <i className="fade-out-shade" style={{ width: share(transitions.fadeOut) }} />}
      {incoming > 0 && <i className="crossfade-in-shade" style={{ width: share(incoming / 2) }} />}
      {transitions.outgoing > 0 && (
        <i className="crossfade-out-shade" style={{ width: share(transitions.outgoing / 2) }} />
      )}
      {handles.map((handle) => (
        <span
          key={handle.kind}
          role="slider"
          // Of every clip in view, they would stand between the lanes and the track list.
          tabIndex={isActive ? 0 : -1}
          data-transition={handle.kind}
          className="transition-handle"
          style={{ "--at": handle.left } as CSSProperties}
          title={handle.title}
          aria-label={`${handle.title} for ${clip.name}`}
          aria-valuemin={0}
          aria-valuemax={Number(handle.max.toFixed(3))}
          aria-valuenow={Number(handle.seconds.toFixed(3))}
          aria-valuetext={`${handle.seconds.toFixed(2)} seconds`}
          onPointerDown={(event) => {
            event.stopPropagation();
            beginDrag(event);
          }}
          onClick={onClick}
          onKeyDown={(event) => onKeyDown(event, handle)}
        />
      ))}
    </fieldset>
  );
}

/** Half of a crossfade is drawn on each clip, so its handle goes half as far as it grows. */
const HANDLE_DIRECTIONS: Readonly<Record<TransitionKind, number>> = { "fade-in": 1, "fade-out": -1, crossfade: -2 };

interface TransitionHandle {
  readonly kind: TransitionKind;
  readonly title: string;
  readonly seconds: number;
  readonly max: number;
  readonly left: string;
}

/** A crossfade takes the place of the fade at that edge. */
function readTransitions({ clip, previousClip, nextClip }: AudioEdgeTransitionsProps, draft: Draft | null) {
  const state = clip.audioState;
  const duration = Math.max(AUDIO_CLIP_TIME_EPSILON_SECONDS, state?.sourceDurationSeconds ?? 0);
  const secondsOf = (kind: TransitionKind, stored: number, max: number) =>
    Math.min(max, Math.max(0, draft?.kind === kind ? draft.seconds : stored));
  const longest = nextClip ? maximumCenteredCrossfadeSeconds(clip, nextClip) : 0;
  const outgoing = secondsOf("crossfade", crossfadeSeconds(clip, nextClip), longest);
  const incoming = previousClip
    ? Math.min(maximumCenteredCrossfadeSeconds(previousClip, clip), crossfadeSeconds(previousClip, clip))
    : 0;
  const fadeIn = secondsOf("fade-in", state?.fadeInSeconds ?? 0, duration);
  const fadeOut = secondsOf("fade-out", state?.fadeOutSeconds ?? 0, duration);

  const handles: TransitionHandle[] = [];
  const at = (seconds: number) => `${(seconds / duration) * 100}%`;
  const fadesOut = outgoing === 0;
  if (incoming === 0) {
    handles.push({ kind: "fade-in", title: "Fade in", seconds: fadeIn, max: duration, left: at(fadeIn) });
  }
  if (fadesOut) {
    handles.push({
      kind: "fade-out",
      title: "Fade out",
      seconds: fadeOut,
      max: duration,
      left: at(duration - fadeOut),
    });
  }
  if (nextClip && longest > 0) {
    handles.push({
      kind: "crossfade",
      title: `${outgoing > 0 ? "Crossfade" : "Create crossfade"} to ${nextClip.name}`,
      seconds: outgoing,
      max: longest,
      left: outgoing > 0 ? at(duration - outgoing / 2) : `calc(100% - ${CREATE_HANDLE_INSET_PX}px)`,
    });
  }
  return { duration, incoming, outgoing, fadeIn: incoming > 0 ? 0 : fadeIn, fadeOut: fadesOut ? fadeOut : 0, handles };
}

const crossfadeSeconds = ({ audioState }: ClipRecord, next: ClipRecord | undefined): number => {
  const crossfade = audioState?.crossfadeToNext;
  return crossfade && crossfade.nextClipId === next?.id ? crossfade.durationSeconds : 0;
};

/** Another person may have cut the clip during the drag: a fade would land where nobody has put it. */
const unlessCut =
  (pressed: ClipRecord, edit: AudioClipEdit): AudioClipEdit =>
  (clip) => {
    if (clip.audioState?.sourceDurationSeconds === pressed.audioState?.sourceDurationSeconds) return edit(clip);
    throw new Error(`“${clip.name}” was cut or trimmed meanwhile, so its fades stay as they were.`);
  };

const buildTransitionEdit =
  ({ kind, seconds }: Draft, nextClip: ClipRecord | undefined, tempo: ProjectTempo): AudioClipEdit =>
  (clip) => {
    if (kind === "crossfade") return nextClip ? setAudioClipCrossfade(clip, nextClip, seconds, tempo) : [];
    return buildAudioClipFadeOps(
      clip,
      kind === "fade-in" ? { fadeInSeconds: seconds } : { fadeOutSeconds: seconds },
      tempo,
    );
  };

function secondsAfterKey({ key, shiftKey }: KeyboardEvent, seconds: number, max: number): number | null {
  const step = shiftKey ? LARGE_KEY_STEP_SECONDS : KEY_STEP_SECONDS;
  if (key === "Home") return 0;
  if (key === "End") return max;
  if (key === "ArrowRight" || key === "ArrowUp") return seconds + step;
  if (key === "ArrowLeft" || key === "ArrowDown") return seconds - step;
  return null;
}
