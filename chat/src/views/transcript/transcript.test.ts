/*
 * Checks, without a browser, the plain functions that decide what the transcript shows: headlines
 * of errors, sums of activity, turns, indicators, copy items, text pieces and spinner frames.
 * Small builders make messages and parts, and entriesOf sends parts through
 * visibleAssistantEntries first, so that the summary and grouping functions get entries in the
 * form that function gives them. Other functions take messages or plain values directly. Where
 * time or the network matters, it is handed in as a value, such as elapsed milliseconds or
 * isOnline, so no test has to wait. The tests share no changing state and can run in any order.
 */
import { describe, expect, it } from "vitest";
import type { ChatMessage } from "../../session/chatMessage.ts";
import {
  nextPixelLevel,
  normalizePixelPattern,
  PIXEL_SPINNER_VARIANTS,
  pixelFrameAt,
} from "./activity/pixelPatterns.ts";
import { chatCopyMenuItemsForMessage } from "./copy/copyMenuItems.ts";
import { describeRunError } from "./errors/describeRunError.ts";
import { describeToolActionError, toolActionVerbPhrase } from "./errors/describeToolActionError.ts";
import { nextAwaitingResumeState, updateAwaitingResumeByChat } from "./list/awaitingResume.ts";
import { decideReconnectingIndicator, decideWorkingIndicator } from "./list/indicators.ts";
import { buildModelChangeMarkers } from "./list/modelChangeMarkers.ts";
import { chatProgressSignature } from "./list/progress.ts";
import { describeWorkElsewhere } from "./list/workElsewhere.ts";
import { groupActivityEntries, splitActivityGroup } from "./message/activityGroups.ts";
import { reasoningTitle } from "./message/reasoningTitle.ts";
import { nextStickToBottom } from "./message/stickToBottom.ts";
import { endOfSummary, summarizeActivity } from "./message/summarizeActivity.ts";
import { chunkTurns, groupMessagesIntoTurns } from "./message/turns.ts";
import { visibleAssistantEntries } from "./message/visibleEntries.ts";
import { splitMarkdown } from "./text/splitMarkdown.ts";

/**
 * The cast through unknown lets a test give only the fields it needs, so the compiler won't notice
 * a misspelt one. The id is made anew for each call: pass one where two snapshots must stand for
 * the same message.
 */
const message = (role: string, parts: object[] = [], metadata = {}, id: string = crypto.randomUUID()) =>
  ({ id, role, parts, metadata }) as unknown as ChatMessage;
const text = (value: string) => ({ type: "text", text: value });
const thought = { type: "reasoning", state: "done", text: "Hm." };
/**
 * What is in more comes last and replaces whole fields: an output given there drops the default
 * status and data together, while a state given alone leaves the successful output in place.
 */
const tool = (name: string, data: object = {}, more = {}) => ({
  type: `tool-${name}`,
  toolCallId: crypto.randomUUID(),
  state: "output-available",
  output: { status: "success", data },
  ...more,
});
/**
 * Takes unknown parts, as a test also passes null and a tool that doesn't exist. The cast keeps
 * the compiler quiet about them.
 */
const entriesOf = (...parts: unknown[]) =>
  visibleAssistantEntries({
    message: message("assistant", parts as object[]),
    usedSuggestions: {},
    hasUserRepliedAfter: false,
  });

describe("an error's headline", () => {
  // A row without a third item expects the error's own text as details. An empty text becomes
  // undefined through the ||, so the last row expects no details.
  it.each([
    [{ text: "Error: Rate limited by the provider" }, "The model is rate limited", "Rate limited by the provider"],
    [{ text: "Cut", code: "chat_stream_error" }, "The response was interrupted", "CHAT_STREAM_ERROR: Cut"],
    [{ text: "The model provider is odd", code: "X" }, "The model provider is odd", "X"],
    [{ text: "The project changed while this request was running." }, "The project changed while this was running"],
    [{ text: "User cancelled request" }, "Canceled", undefined],
    [{ text: "The provider refused your key. Check it." }, "Couldn't use that API key"],
    [{ text: "Your account has no credit left. Check it." }, "No credit left with the provider"],
    [{ text: "The server has no model “gone”. Choose another." }, "That model can't be used"],
    [{ text: "" }, "Something went wrong", undefined],
  ])("of the run %j is %s", (error, headline, details = error.text || undefined) => {
    // An undefined written in a row sets off the parameter's default too, so the canceled row
    // arrives here with "User cancelled request" as its details. It has to be taken back by the
    // headline.
    const expected = headline === "Canceled" ? undefined : details;
    expect(describeRunError(error)).toMatchObject({ headline, ...(expected && { details: expected }) });
    // toMatchObject passes over fields it wasn't asked about, so unwanted details would go
    // unnoticed without this second look.
    if (!expected) expect(describeRunError(error).details).toBeUndefined();
  });

  // The phrase continues a sentence such as "Couldn't …", hence the small first letter, while MIDI
  // keeps its capitals. A blank label still has to give a phrase that can be read.
  it.each([
    ["Inspect project", "inspect the project"],
    ["Record MIDI", "record MIDI"],
    ["Edit effect chain", "edit effect chain"],
    ["Media request", "complete that media request"],
    [" ", "complete that action"],
  ])("names the action of %j", (label, phrase) => expect(toolActionVerbPhrase(label)).toBe(phrase));

  it("of a tool tells a conflict, a stop and the tool's own sentence apart", () => {
    const message = "Only MIDI files can be read bar by bar.";
    const unsupported = { code: "ATTACHMENT_KIND_UNSUPPORTED", message };
    const of = (input: object) => describeToolActionError({ label: "Edit tracks", ...input });
    expect(of({ code: "REVISION_CONFLICT" })).toMatchObject({ status: "conflicted" });
    expect(of({ code: "TOOL_CANCELED", envelopeStatus: "failure" })).toMatchObject({ headline: "Canceled" });
    // Compared with toEqual, so that the tool's "Change rejected." may not turn up as details: the
    // headline already says it.
    expect(
      of({ code: "DESTRUCTIVE_OPERATION_REJECTED", envelopeStatus: "failure", message: "Change rejected." }),
    ).toEqual({
      headline: "Rejected: nothing was changed",
      status: "canceled",
    });
    // Code and message are the same in both calls, and only the tool differs. The tool's own
    // sentence becomes the headline for read_attachment, while edit_tracks falls back to a phrase
    // made from its label.
    expect(of({ ...unsupported, tool: "read_attachment" }).headline).toBe(message);
    expect(of({ ...unsupported, tool: "edit_tracks" }).headline).toBe("Couldn't edit the tracks");
    const unwritten = { code: "EXPORT_NOT_READY", message: "The project was changed during its export." };
    const unrecorded = { code: "CAPTURE_ERROR", message: "No MIDI notes were captured." };
    const unread = { code: "PICKER_ERROR", message: "That file is damaged." };
    const refused = { code: "PERMISSION_DENIED", message: "Media device permission was denied." };
    // Each of these sentences must reach the user word for word, whatever the code beside it, when
    // the media tool has failed.
    for (const failure of [unwritten, unrecorded, unread, refused]) {
      expect(of({ ...failure, tool: "request_media_action" }).headline).toBe(failure.message);
    }
  });
});

describe("what is shown of a reply", () => {
  it("leaves out what is blank, hidden or unknown, and keeps each part's place", () => {
    const odd = { type: "tool-juggle", state: "flying" };
    // The parts stand at 0 to 5: a step start, a blank text, a hidden tool, an unknown tool, null
    // and a text. Only 3 and 5 remain, and they keep the index from the message, not their place
    // among the shown ones.
    const shown = entriesOf({ type: "step-start" }, text(" "), tool("update_tasks"), odd, null, text("Hi"));
    expect(shown).toEqual([
      { index: 3, part: { type: "tool-other", toolName: "juggle" } },
      { index: 5, part: text("Hi") },
    ]);
  });

  // Thoughts count only where no tool stands beside them, and the number of tools is named from
  // two on. In the first row the clip looked at in detail adds nothing to the 3 tracks and 5 clips
  // of the whole project.
  it.each([
    [
      "Edited 1 track, 1 clip · explored 3 tracks, 5 clips · 3 tools",
      [
        thought,
        thought,
        tool("inspect_project", { arrangement: { trackCount: 3, clipCount: 5 } }),
        tool("inspect_clip", { trackName: "Bass", clipName: "Intro" }),
        tool("edit_ravoscript", { trackName: "Bass", clipName: "Intro" }),
      ],
    ],
    ["Thought", [thought]],
    ["3 thoughts", [thought, thought, thought]],
    ["Set transport", [tool("set_transport"), thought]],
    ["Edited project settings", [tool("edit_project")]],
    [
      "Edited 1 track, project settings · 2 tools",
      [tool("edit_project"), tool("edit_tracks", { trackNames: ["Bass"] })],
    ],
    ["2 other · 2 tools", [tool("edit_user_preset"), tool("edit_user_preset")]],
    [
      "2 failed · 1 other · 3 tools",
      [
        tool("edit_tracks", {}, { output: { status: "failure" } }),
        tool("edit_project", {}, { state: "output-error" }),
        tool("edit_user_preset"),
      ],
    ],
    ["1 inspect", [tool("inspect_transport")]],
    [
      "Edit tracks rejected",
      [tool("edit_tracks", {}, { output: { status: "failure", error: { code: "DESTRUCTIVE_OPERATION_REJECTED" } } })],
    ],
    ["", []],
    [
      "Edited 1 track · Edit project canceled · 3 tools",
      [
        tool("edit_tracks", { trackNames: ["Bass"] }),
        tool("edit_device", {}, { output: { status: "success", affected: [{ kind: "track", id: "bass-id" }] } }),
        tool("edit_project", {}, { output: { status: "canceled" } }),
      ],
    ],
  ])("is summed up as %j", (summary, parts) => {
    // Lets a track known by id and one known by name count as one. In the last row edit_tracks
    // names "Bass" and edit_device reports "bass-id", and the sum is still 1 track.
    const nameOfTrack = (id: string) => (id === "bass-id" ? "Bass" : undefined);
    expect(summarizeActivity(entriesOf(...parts), nameOfTrack)).toBe(summary);
  });

  it.each([
    ["Edited 5 tracks · explored 9 tracks", " · 2 failed · 1 other · 12 tools"],
    ["Edited 5 tracks", " · Edit device failed · 2 tools"],
    ["Edited 5 tracks · explored 9 tracks", " · 3 tools"],
  ])("cuts %j in a narrow chat, and never what has failed", (cut, end) => {
    // The result is the index where the part that must stay begins, its separator included.
    // "Edited 5 tracks" has 15 characters, so the second row gives 15 and "Edit device failed"
    // stays whole.
    expect(endOfSummary(cut + end)).toBe(cut.length);
  });

  it("folds what is done between two texts, but no request to the user", () => {
    const running = tool("edit_tracks", {}, { state: "input-available" });
    const groups = groupActivityEntries(
      entriesOf(thought, running, text("So"), tool("request_media_action"), tool("edit_tracks")),
    );
    // The thought and the running edit form one group, the text ends it, and the media request
    // stands alone because the user has to answer it. The last edit gets a group even though it is
    // by itself.
    expect(groups.map(({ kind, entries }) => [kind, entries.length])).toEqual([
      ["activity_group", 2],
      ["singleton", 1],
      ["singleton", 1],
      ["activity_group", 1],
    ]);
    // Only the call without a result is active. The finished thought at index 0 is not.
    expect(splitActivityGroup(groups[0]!.entries).activeEntries).toMatchObject([{ index: 1 }]);
  });

  it("titles thoughts by their heading or first sentence", () => {
    expect(reasoningTitle("**Planning the bass line** then more")).toBe("Planning the bass line");
    expect(reasoningTitle("Use `C4`. Then more.")).toBe("Use C4.");
    // 100 characters are cut to 71 and an ellipsis, so a title has 72 at most.
    expect(reasoningTitle("x".repeat(100))).toBe(`${"x".repeat(71)}…`);
    expect(reasoningTitle(" \n")).toBeUndefined();
  });

  it("lets go of the bottom sooner than it takes hold again", () => {
    // With a height of 200 and a view of 100, the end is reached at a scrollTop of 100. The
    // distance to the bottom is therefore 100 minus the given value.
    const scroll = (scrollTop: number) =>
      ({ type: "scroll", metrics: { scrollTop, scrollHeight: 200, clientHeight: 100 } }) as const;
    const next = (stickToBottom: boolean, event: Parameters<typeof nextStickToBottom>[0]["event"]) =>
      nextStickToBottom({ isStreaming: true, stickToBottom, event });
    // Held at 16 px from the end, let go at 17; still free at 3 px, held again at 2. The gap
    // between the two limits keeps small movements from switching back and forth.
    expect([next(true, scroll(84)), next(true, scroll(83)), next(false, scroll(97)), next(false, scroll(98))]).toEqual([
      ...[true, false, false, true],
    ]);
    // Turning the wheel upwards lets go at once, before any scroll position has changed.
    expect(next(true, { type: "wheel", deltaY: -1 })).toBe(false);
  });
});

describe("the list", () => {
  it("keeps a turn together over a summary, and unchanged turns the same", () => {
    const roles = ["user", "assistant", "assistant", "summary", "assistant", "user"];
    // A summary carries the role "user" and is known only by its metadata. Taken for a real prompt
    // it would start a turn, and the lengths would be 3, 2 and 1 instead of 5 and 1.
    const messages = roles.map((role) =>
      role === "summary" ? message("user", [], { isCompactionSummary: true }) : message(role),
    );
    const first = chunkTurns(groupMessagesIntoTurns(messages), []);
    expect(first[0]?.map((turn) => turn.messages.length)).toEqual([5, 1]);
    const next = chunkTurns(groupMessagesIntoTurns([...messages, message("assistant")]), first);
    // toBe asks for the very same object, taken over from the chunks passed in. The second turn
    // has gained a reply, so it must be a new object, or a comparison by identity would miss the
    // change.
    expect(next[0]?.[0]).toBe(first[0]?.[0]);
    expect(next[0]?.[1]).not.toBe(first[0]?.[1]);
  });

  it("marks where the model or its effort changed", () => {
    const reply = (agentModel?: string, agentEffort?: string) => message("assistant", [], { agentModel, agentEffort });
    const luna = "openai/gpt-6-luna";
    // The second reply names no model and is passed over. The third is compared with the first, so
    // High becomes Default; the fourth changes the model and gets one marker only. An id without a
    // known form is shown as it is.
    const markers = buildModelChangeMarkers([reply(luna, "high"), reply(), reply(luna), reply("x/y")]);
    expect(markers.map((marker) => marker.text)).toEqual([
      "Effort changed: High → Default",
      "Model changed: GPT 6 Luna → x/y",
    ]);
  });

  it("shows that the agent works when nothing else does", () => {
    const ask = message("user", [text("Go")]);
    const decide = (reply: ChatMessage | null, hasPaused: boolean) =>
      decideWorkingIndicator({ messages: reply ? [ask, reply] : [ask], isBusy: true, isForced: false, hasPaused });
    const said = message("assistant", [text("Hi")]);
    // Before any reply there is no message to attach the indicator to, so targetId is undefined.
    // Once a text stands still, the indicator belongs to that reply.
    expect(decide(null, true)).toEqual({ show: true, targetId: undefined });
    expect(decide(said, false).show).toBe(false);
    expect(decide(said, true)).toEqual({ show: true, targetId: said.id });
    // A thought that has only begun is a sign of work in itself, so a pause adds no second one.
    expect(decide(message("assistant", [{ type: "reasoning", text: "" }]), true).show).toBe(false);
  });

  it("waits for a cut-off reply until more of it is seen", () => {
    const ask = message("user");
    // The reply's id is fixed and the prompt shared, so two signatures differ only by the text
    // seen so far.
    const seen = (value: string) => chatProgressSignature([ask, message("assistant", [text(value)], {}, "a")]);
    const input = { isBusy: true, isOnline: false, signature: seen("Hel"), forceAwaitingResume: false };
    const cut = updateAwaitingResumeByChat(new Map(), "chat", input);
    const back = { ...input, isOnline: true };
    // Being online again proves nothing while the signature is the same. The same Map comes back,
    // so nothing that compares it by identity sees a change. Only the step from "Hel" to "Hello"
    // removes the entry.
    expect(updateAwaitingResumeByChat(cut, "chat", back)).toBe(cut);
    expect(nextAwaitingResumeState(back, cut.get("chat")).awaitingResume).toBe(true);
    expect(updateAwaitingResumeByChat(cut, "chat", { ...back, signature: seen("Hello") }).size).toBe(0);
    const online = { messages: [ask], isBusy: true, isOnline: true };
    expect(decideReconnectingIndicator({ ...online, isAwaitingResume: true })).toEqual({ show: true });
  });

  it("offers to copy the selection, and always the prompt", () => {
    const items = (role: string, metadata = {}) =>
      chatCopyMenuItemsForMessage({
        selectedText: "So",
        selectionInMessageList: true,
        message: message(role, [text("So what")], metadata),
      }).map(({ label }) => label);
    expect(items("assistant")).toEqual(["Copy selection"]);
    expect(items("user")).toEqual(["Copy selection", "Copy prompt"]);
    expect(items("user", { isCompactionSummary: true })).toEqual(["Copy selection"]);
  });
});

it("says that another device's turn isn't over there", () => {
  const stored = { isHistorical: true };
  const asked = message("user", [text("Go")], stored, "go");
  // Given to tool() as more, this leaves the default output on the part. The state has to decide
  // that the call is still open.
  const open = { state: "input-available", input: { questions: [{ id: "mood", question: "Which mood?" }] } };
  const after = (...parts: object[]) => [asked, message("assistant", parts, stored)];
  // Hides the test runner's describe within this test.
  const describe = (messages: ChatMessage[], ownId: string | null, isSilent = false) =>
    describeWorkElsewhere(messages, ownId, isSilent);
  expect(describe([asked], "mine")).toContain("at work");
  expect(describe([asked], "mine", true)).toContain("Nothing more has come of this");
  expect(describe(after(tool("edit_tracks", {}, open)), "mine")).toContain("at work");
  expect(describe(after(tool("edit_tracks")), "mine")).toContain("at work");
  expect(describe(after(tool("ask_question", {}, open)), null)).toContain("asked “Which mood?” on another device");
  expect(describe(after(text("Done.")), null)).toBeNull();
  // A step start after a finished call counts as the end here, while a step start alone, in the
  // next line, counts as work that has begun.
  expect(describe(after(tool("edit_tracks"), { type: "step-start" }), null)).toBeNull();
  expect(describe(after({ type: "step-start" }), null)).toContain("at work");
  // The id is that of the prompt itself, so the turn is this device's own and there is nothing to
  // say.
  expect(describe([asked], "go")).toBeNull();
});

it("cuts Markdown only where each piece keeps its meaning", () => {
  // Each has a blank line where a cut would change the meaning: a list would start anew, a fence
  // would stay open, a reference would lose its target. The indented "more" after the closed fence
  // might belong to a list, so it isn't cut off either.
  const whole = [
    "- a\n\n- b\n\n  c",
    "```js\na\n\nb\n```\n\n  more",
    "$$\na\n\nb\n$$",
    "[a]\n\n[a]: https://x.y",
    "1. a\n\n2. b",
  ];
  for (const markdown of whole) expect(splitMarkdown(markdown)).toHaveLength(1);
  // The blank line stays at the end of the piece before it, so joining the pieces with "\n" gives
  // the text back exactly. The one inside the fence cuts nothing.
  expect(splitMarkdown("a\n\n# b\n\n```\nc\n\n```\n\nd")).toEqual(["a\n", "# b\n", "```\nc\n\n```\n", "d"]);
});

it("lights the cells of the pixel grid frame by frame", () => {
  const { frame, "diag-main": diagonal, "plus-pulse": plus } = PIXEL_SPINNER_VARIANTS;
  expect(normalizePixelPattern(frame.pattern)).toHaveLength(8);
  expect(normalizePixelPattern(diagonal.pattern)).toEqual([[0], [4], [8]]);
  // The 9 lies outside the cells 0 to 8. The list is then no longer read as three frames: the
  // valid cells come together in one, followed by a dark one.
  expect(normalizePixelPattern([[0], [4], [9]])).toEqual([[0, 4], []]);
  expect(normalizePixelPattern("x")).toEqual([[]]);
  // The second frame starts at exactly 1000 ms, and at 2000 ms the count of two frames begins
  // again at 0.
  expect([999, 1000, 2000].map((elapsed) => pixelFrameAt(elapsed, 2, plus.intervalMs))).toEqual([0, 1, 0]);
  // With no attack time the level jumps to its goal; a division by zero must not get through. With
  // plus, 200 ms is one attack time, which covers 1 − 1/e of the way, about 0.63.
  expect(nextPixelLevel(0, true, 5, { attackMs: 0, releaseMs: 0 })).toBe(1);
  expect(nextPixelLevel(0, true, 200, plus)).toBeCloseTo(1 - Math.exp(-1));
});
