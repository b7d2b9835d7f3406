import type { MediaSession } from "@corvane/editors/recording";
import { pickDefined } from "@corvane/sound-catalog";
import type { MediaActionHandler, MediaRequestGesture } from "../requests/mediaAction.ts";
import {
  type CommittedMediaClip,
  type MediaActionOutcome,
  mediaActionCanceled,
  mediaActionFailure,
} from "../results/mediaOutcome.ts";

interface WorkflowAction {
  readonly input: { readonly trackName: string; readonly clipName?: string; readonly startBeat?: number };
  readonly session: Pick<MediaSession<unknown>, "getSnapshot" | "cancel" | "cleanup">;
  readonly steps: Readonly<Partial<Record<MediaRequestGesture, () => Promise<unknown>>>>;
  /** Of this request; nothing before it is in the project. */
  readonly committedClip: () => CommittedMediaClip | undefined;
  readonly canceledText: string;
  /** Lets go of what was made and ended up in no clip. */
  readonly release?: () => void;
}

/** Puts a media workflow behind the buttons of a request. */
export function createWorkflowAction(action: WorkflowAction): MediaActionHandler {
  const { input, session, steps, committedClip, release } = action;

  /** Nothing while the workflow goes on. */
  function readOutcome(canceledText: string): MediaActionOutcome | undefined {
    const { phase, error } = session.getSnapshot();
    const clip = committedClip();
    if (phase === "success" && clip) return { status: "success", kind: "clip", ...tellPlace(clip, input.startBeat) };
    if (phase !== "canceled" && phase !== "failure") return undefined;
    release?.();
    if (phase === "canceled" || !error) return mediaActionCanceled(canceledText);
    return mediaActionFailure(error.code, error.message, error.retryable);
  }

  return {
    getPhase: () => session.getSnapshot().phase,
    getFields() {
      const { error, committed } = session.getSnapshot();
      const { trackName, clipName, startBeat, noteCount } = { ...input, ...committedClip() };
      return { ...pickDefined({ trackName, clipName, startBeat, noteCount, errorMessage: error?.message }), committed };
    },
    async handleGesture(gesture) {
      await steps[gesture]?.();
      return readOutcome(action.canceledText);
    },
    async cancel(reason) {
      await session.cancel();
      return readOutcome(reason) ?? mediaActionCanceled(reason);
    },
    cleanup: session.cleanup,
  };
}

/** A new take covers nothing. Who asked for another try would say that it is in the place of the first one. */
function tellPlace(clip: CommittedMediaClip, wantedBeat = Number.POSITIVE_INFINITY): CommittedMediaClip {
  const { startBeat = 0, warnings = [], receipt } = clip;
  // Notes that were added to a clip have gone to where that begins, whatever lies before it.
  const isNew = receipt.ops.some(({ type }) => type === "clip.create");
  if (!isNew || startBeat < wantedBeat + 0.1) return clip;
  const message = `There was no room at beat ${wantedBeat}: the take begins at beat ${Number(startBeat.toFixed(3))}, and what was there still plays. If the take is to replace that, delete that and move the take there.`;
  return { ...clip, warnings: [...warnings, { code: "TAKE_PLACED_LATER", message }] };
}
