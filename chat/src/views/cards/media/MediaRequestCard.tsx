/*
 * Shows one media request of the agent through its whole life. While the call is open, the card
 * looks for a snapshot, first from the registry and then a local one, and OpenRequest draws its
 * prompt and buttons. Without a snapshot, MissingRequest waits for a while before it calls the
 * request expired. Once the call has ended, MediaResultRow tells how it went. Gestures go to the
 * registered request, whose changes come back as new snapshots.
 */
import { describeExportAudioSettings } from "@corvane/agent";
import { isRetiredRequestMediaAction, requestMediaActionInputSchema } from "@corvane/agent-contracts";
import { shellStore } from "@corvane/page/appState";
import { forgetFocus } from "@corvane/page/keyboard";
import { sessionStore } from "@corvane/page/session";
import { useOptionalUserSettings } from "@corvane/page/settings";
import { useEffect, useMemo, useState } from "react";
import { useChatDisplayOptions } from "../../../session/chatDisplayOptions.ts";
import { chatStore } from "../../../state/chatSlice.ts";
import { mediaRequestUserActions } from "../../../tools/media/requests/mediaAction.ts";
import { ActivityStatusRow } from "../../transcript/activity/ActivityStatusRow.tsx";
import { recordOf } from "../resultData.ts";
import { ToolCardRow } from "../ToolCardRow.tsx";
import type { ToolCallView } from "../toolCallCard.ts";
import { readToolCall, type ToolCallResult } from "../toolCardOutcome.ts";
import { describeMediaResult } from "./describeMediaResult.ts";
import { MediaGestureBar } from "./MediaGestureBar.tsx";
import { mediaActionLabel, mediaActionNoun } from "./mediaActionTexts.ts";
import { type MediaRequestSnapshot, useMediaRequestSnapshot, useMediaRequests } from "./mediaRequests.ts";

const TOOL = "request_media_action";
const TEST_ID = `tool-card-${TOOL}`;
/** On a busy machine, a request takes a while from the agent's word to its buttons. */
const PATIENCE_MS = 4000;

interface MediaRequestCardProps extends Omit<ToolCallView, "callId"> {
  readonly toolCallId: string;
  /** Whether the agent still works on the answer that has the call: others may come before it. */
  readonly isAtWork: boolean;
}

/** Where the user imports, records or exports what the agent has asked for. */
export function MediaRequestCard({ toolCallId, input, isAtWork, ...call }: MediaRequestCardProps) {
  // A call without a state counts as still being written, and so as open.
  const { state = "input-streaming" } = call;
  const isOpen = state === "input-streaming" || state === "input-available";
  // Both hooks stand before the early return, since React needs the same hooks in the same order
  // at each render.
  const registered = useMediaRequestSnapshot(toolCallId);
  const local = useLocalSnapshot(input);
  if (!isOpen) return <MediaResultRow call={call} asked={recordOf(input)?.action} />;
  // A registered request wins: the local snapshot stays at "awaiting_user" and knows nothing of
  // progress.
  const snapshot = registered ?? local;
  return snapshot ? (
    <OpenRequest toolCallId={toolCallId} snapshot={snapshot} />
  ) : (
    <MissingRequest input={input} isAtWork={isAtWork} isStreaming={state === "input-streaming"} />
  );
}

/** Shows the buttons of a request that nobody holds, where the cards are looked at without an agent. */
function useLocalSnapshot(input: unknown): MediaRequestSnapshot | null {
  const { localToolInteractions } = useChatDisplayOptions();
  const isProjectOpen = sessionStore(({ projectId }) => Boolean(projectId));
  // Keeps the same snapshot until the input or one of the two conditions changes, instead of
  // parsing at each render.
  return useMemo(() => {
    if (!localToolInteractions || !isProjectOpen) return null;
    // Input that is still incomplete fails the schema and gives no snapshot, so no buttons show
    // for it yet.
    const { data } = requestMediaActionInputSchema.safeParse(input);
    if (!data) return null;
    return {
      action: data.action,
      phase: "awaiting_user",
      interactive: true,
      availableGestures: mediaRequestUserActions(data.action, "awaiting_user"),
      ...("trackName" in data && { trackName: data.trackName }),
    };
  }, [localToolInteractions, isProjectOpen, input]);
}

interface OpenRequestProps {
  readonly toolCallId: string;
  readonly snapshot: MediaRequestSnapshot;
}

function OpenRequest({ toolCallId, snapshot }: OpenRequestProps) {
  const requests = useMediaRequests();
  const settings = useOptionalUserSettings()?.settings;
  const { action } = snapshot;
  // Only these two exports have audio settings to tell. For the rest format stays undefined, which
  // also leaves out the "Change format" button.
  const rendersSound = action === "export_mix" || action === "export_stems";
  const format = rendersSound && settings ? describeExportAudioSettings(settings.export_audio) : undefined;
  return (
    <ActivityStatusRow
      testId={TEST_ID}
      status="running"
      summary={promptText(snapshot, format)}
      actions={
        <MediaGestureBar
          snapshot={snapshot}
          onGesture={(gesture) => {
            // The button goes, and would leave its focus to the message: what is played on the letter keys is for the take.
            if (gesture === "start") forgetFocus();
            // Once it has ended, they would be shortcuts: who writes on at once means the message.
            if (gesture === "stop_accept" || gesture === "discard") {
              shellStore.getState().requestComposerFocus(chatStore.getState().currentChatId ?? "");
            }
            // The request is looked up at the press, not at the render. With none registered under
            // this id, as can be with a local snapshot, nothing more happens.
            void requests.getByToolCallId(toolCallId)?.handleGesture(gesture);
          }}
          onChangeFormat={format ? () => shellStore.getState().requestExportFormat() : undefined}
        />
      }
    />
  );
}

/**
 * A phase without an entry adds nothing to the prompt.
 */
const PHASE_TEXTS: Readonly<Partial<Record<MediaRequestSnapshot["phase"], string>>> = {
  awaiting_user: " · awaiting user",
  active: " · active",
  committing: " · committing",
};

/**
 * An awaited record_audio for track "Vox" reads "Agent is requesting audio recording for track Vox
 * · awaiting user".
 */
function promptText({ action, trackName, phase }: MediaRequestSnapshot, format: string | undefined): string {
  const settings = format ? ` (${format})` : "";
  const track = trackName ? ` for track ${trackName}` : "";
  return `Agent is requesting ${mediaActionNoun(action)}${settings}${track}${PHASE_TEXTS[phase] ?? ""}`;
}

interface MissingRequestProps extends Pick<MediaRequestCardProps, "input" | "isAtWork"> {
  readonly isStreaming: boolean;
}

function MissingRequest({ input, isAtWork, isStreaming }: MissingRequestProps) {
  const [isLate, setLate] = useState(false);
  // The empty list of dependencies lets the 4000 ms run from when this row appears; new input
  // doesn't start them again. The cleanup stops the timer when the row goes, for instance because
  // the buttons have come.
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  const action = recordOf(input)?.action;
  const label = mediaActionLabel(action);
  // Comes before the waiting, so a retired action fails at once and not after 4 seconds.
  if (isRetiredRequestMediaAction(action)) {
    return <ActivityStatusRow testId={TEST_ID} status="failed" summary={`${label} is no longer available.`} />;
  }
  // A request that the agent is still writing can't have expired, nor one that is about to get its buttons.
  if (!isLate || isAtWork || (isStreaming && !requestMediaActionInputSchema.safeParse(input).success)) {
    return <ActivityStatusRow testId={TEST_ID} status="running" summary="Requesting media" />;
  }
  // Reached when the time is up, the agent is no longer at work and the input is either complete
  // or already fits the schema. A snapshot that arrives later still replaces this row, since the
  // card picks its content anew at each render.
  return (
    <ActivityStatusRow
      testId={TEST_ID}
      status="failed"
      summary={`${label} request expired. Issue a new request_media_action to retry.`}
    />
  );
}

/**
 * Gets only calls that are no longer open. Outcomes other than success go to the common
 * ToolCardRow; a success gets the summary and details of describeMediaResult.
 */
function MediaResultRow({ call, asked }: { readonly call: ToolCallResult; readonly asked: unknown }) {
  const done = recordOf(recordOf(call.output)?.data)?.action;
  // The result's own action goes before the one asked for, as it tells what was done. A call that
  // ended in an error is named by what was asked.
  const label = mediaActionLabel(call.state === "output-error" ? asked : (done ?? asked));
  const outcome = readToolCall({ tool: TOOL, label, progress: "" }, call);
  if (outcome.kind !== "success") return <ToolCardRow tool={TOOL} outcome={outcome} />;
  const { summary, details } = describeMediaResult(outcome.envelope);
  return <ActivityStatusRow testId={TEST_ID} status="completed" summary={summary} details={details} />;
}
