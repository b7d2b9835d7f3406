import { CONTEXT_WINDOW_TOKENS, estimateContext } from "@corvane/agent-contracts";
import { APICallError, streamText, type UIMessage, wrapLanguageModel } from "ai";
import { MockLanguageModelV4, simulateReadableStream } from "ai/test";
import { expect, it, onTestFinished, vi } from "vitest";
import { condensedTokensOf, createCompactor } from "./compaction.ts";
import { modelMessagesOf } from "./conversation.ts";
import { withoutFirstReadings } from "./fullTurn.ts";
import { createModelWindows } from "./modelWindows.ts";
import { SOUNDS_THAT_FIT } from "./soundsThatFit.ts";

/**
 * Tests spread this into messages of their own. Where a compactor looks up the last condensed
 * message by id, the copies need ids that differ.
 */
const asked: UIMessage = { id: "u", role: "user", parts: [{ type: "text", text: "Louder" }] };

/** A tool's call and its result, as the studio's page keeps them. */
const answered = (output: object): UIMessage => ({
  id: "a",
  role: "assistant",
  parts: [{ type: "tool-edit_tracks", toolCallId: "c", state: "output-available", input: {}, output }],
});

/**
 * Gives the first message's content as JSON text, and the value of the first tool result, which is
 * undefined when no tool message came out.
 */
async function told(messages: UIMessage[], clientContext?: object) {
  const [first, ...others] = await modelMessagesOf(messages, { clientContext, turnAudio: [] });
  // The state is JSON inside a text, and is turned into JSON once more here, so its quotes appear
  // with a backslash before them.
  const state = JSON.stringify(first!.content);
  const result = others.find(({ role }) => role === "tool")?.content[0] as { output: { value: object } } | undefined;
  return { state, result: result?.output.value };
}

const track = (number: number) => ({ id: `track-${number}`, name: `Part ${number}`, deviceKind: "synth" });
/**
 * Clips lie end to end, four beats each: place 2 starts at beat 8 and ends at 12. Names count from
 * 1, so place 300 is called “Part 3, 301” on track 3. Without `selected` no place equals
 * undefined, and no clip is selected.
 */
const clipsOf = (number: number, count: number, selected?: number) =>
  Array.from({ length: count }, (_, place) => ({
    id: crypto.randomUUID(),
    name: `Part ${number}, ${place + 1}`,
    startBeat: place * 4,
    lengthBeats: 4,
    endBeat: place * 4 + 4,
    isSelected: place === selected,
  }));

it("tells of a large song only what lies near the selection, and of a small one everything", async () => {
  const numbers = Array.from({ length: 10 }, (_, index) => index + 1);
  const song = (count: number, selected?: number) => ({
    project: { name: "Song", tempo: 120, key: "Any" },
    availableTracks: [...numbers.map(track), { id: "own", name: "Own sound", instrumentId: null }],
    availableClipsByTrack: Object.fromEntries(
      numbers.map((number) => [`track-${number}`, clipsOf(number, count, number === 3 ? selected : undefined)]),
    ),
  });
  // Ten tracks with 500 clips make the 5000 that the state has to mention. The selected clip
  // starts at beat 1200 on track 3.
  const { state } = await told([asked], song(500, 300));
  expect(state.length).toBeLessThan(15_000);
  expect(state).toContain("There are 5000 clips");
  // “Part 9, 301” lies at the same beats as the selection, though on another track, and stays.
  // “Part 3, 1” starts at beat 0, far away. The escaped quote closes the name: without it, “Part
  // 3, 1” would also be found in “Part 3, 10”.
  expect(["Part 3, 301", "Part 9, 301", "Part 3, 1"].map((name) => state.includes(`${name}\\"`))).toEqual([
    ...[true, true, false],
  ]);
  const small = (await told([asked], song(3))).state;
  // Ten tracks with three clips each give 30 start beats, so no clip was left out.
  expect(small.match(/startBeat/g)).toHaveLength(30);
  expect(small).not.toContain("There are");
});

it("tells of what was selected as each message was written, not of what is selected when it comes to it", async () => {
  const pointing = (id: string, metadata: object, ...trackNames: string[]): UIMessage => ({
    id,
    role: "user",
    parts: [{ type: "text", text: "Softer" }],
    metadata: { ...metadata, pointedAt: trackNames.map((trackName) => ({ said: `${trackName}?`, trackName })) },
  });
  // The second track and its clip are selected now, which contradicts what the message “u” points
  // at.
  const song = {
    availableTracks: [track(1), track(2)],
    availableClipsByTrack: { "track-2": clipsOf(2, 1, 0) },
    currentTrackId: "track-2",
  };
  const states = async (...messages: UIMessage[]) => {
    const converted = await modelMessagesOf(messages, { clientContext: song, turnAudio: [] });
    // The first line of the text is the opening tag, and the second one holds the state as JSON.
    return converted.map(({ content }) => JSON.parse((content[0] as { text: string }).text.split("\n")[1]!));
  };
  // “o” is a request that got no reply before “u” came, and “s” is guidance added to the running
  // turn. The song's state goes with “u”, while the other two carry their selection alone.
  const [stopped, first, added] = await states(
    pointing("o", {}, "Part 2"),
    pointing("u", {}, "Part 1"),
    pointing("s", { isSteerGuidance: true }, "Part 2", "Part 1"),
  );
  expect([stopped, first.selected]).toEqual([{ selected: { trackName: "Part 2" } }, { trackName: "Part 1" }]);
  // The clip that is selected now must not be marked among the tracks, or the model would see two
  // selections that disagree.
  expect(JSON.stringify(first.tracks)).not.toContain("isSelected");
  // With two selections in a message, they come as a list in which `said` tells which words belong
  // to which. A single one comes without `said`.
  expect(added).toEqual({
    selected: [
      { said: "Part 2?", trackName: "Part 2" },
      { said: "Part 1?", trackName: "Part 1" },
    ],
  });
});

// Since the message was written, track-1 went from “Part 2” to “Part 1”, and track-2 from “Lead”
// to “Part 2”. Going by name would now lead to the wrong track, so the ids have to decide.
it("means the same track and clip by what was selected when another one has the name by now", async () => {
  const clips = clipsOf(1, 1);
  const song = { availableTracks: [track(1), track(2)], availableClipsByTrack: { "track-1": clips } };
  const pointing = (id: string, metadata: object): UIMessage => ({
    id,
    role: "user",
    parts: [{ type: "text", text: "Softer" }],
    metadata: {
      ...metadata,
      pointedAt: [
        {
          said: "Softer",
          trackId: "track-1",
          trackName: "Part 2",
          otherTracks: [{ trackId: "track-2", trackName: "Lead" }],
          clips: [
            { clipId: clips[0]!.id, trackName: "Part 2", clipName: "Verse" },
            { clipId: "gone", trackName: "Part 2", clipName: "Chorus" },
          ],
        },
      ],
    },
  });
  const messages = [pointing("o", {}), pointing("u", {}), pointing("s", { isSteerGuidance: true })];
  const converted = await modelMessagesOf(messages, { clientContext: song, turnAudio: [] });
  const selections = converted.map(
    ({ content }) => JSON.parse((content[0] as { text: string }).text.split("\n")[1]!).selected,
  );
  const gone = { trackName: "Part 2", clipName: "Chorus" };
  // Both tracks and the clip that is still there get their present names. The clip “gone” is in no
  // track any more: it keeps its old names and is marked as deleted.
  const now = {
    trackName: "Part 1",
    otherTracks: [{ trackName: "Part 2" }],
    clips: [
      { trackName: "Part 1", clipName: "Part 1, 1" },
      { ...gone, isDeleted: true },
    ],
  };
  // Guidance keeps the names it was written with, and its missing clip isn't marked as deleted.
  const justWritten = {
    trackName: "Part 2",
    otherTracks: [{ trackName: "Lead" }],
    clips: [{ trackName: "Part 2", clipName: "Verse" }, gone],
  };
  expect(selections).toEqual([now, now, justWritten]);
});

it("asks the model to go on with a reply that broke off", async () => {
  const begun: UIMessage = { id: "a", role: "assistant", parts: [{ type: "text", text: "I am wri" }] };
  const rolesOf = async (...messages: UIMessage[]) =>
    (await modelMessagesOf(messages, { turnAudio: [] })).map(({ role }) => role);
  // A chat that ends with the assistant's text gets one more user message, which asks for the
  // rest.
  expect(await rolesOf(asked, begun)).toEqual(["user", "assistant", "user"]);
  // After a tool's result the model has something to answer, so nothing is added.
  expect(await rolesOf(asked, answered({ status: "success" }))).toEqual(["user", "assistant", "tool"]);
});

it("leaves out a thought to which nothing came any more, and asks again", async () => {
  const thought = { type: "reasoning", text: "Hm" } as const;
  const reply = (...parts: UIMessage["parts"]): UIMessage => ({ id: "a", role: "assistant", parts });
  const writing = { type: "tool-edit_tracks", toolCallId: "c", state: "input-streaming", input: {} } as const;
  const blank = { type: "text", text: "\n\n" } as const;
  // The second thought is followed by blank text alone, which doesn't count as something that came
  // of it. The first one stays, as “Sure” follows it.
  const sure = reply(thought, { type: "text", text: "Sure" }, thought, blank);
  // Nothing of the last reply can be sent: blank text, a thought, and a call whose input was still
  // being written. The whole message goes, and the chat ends with the user's question again.
  const messages = [asked, sure, asked, reply(blank, thought, writing)];
  const sent = await modelMessagesOf(messages, { turnAudio: [] });
  // Content can be a string or a list of parts. Spreading handles both, and Object() lets the type
  // be read from either.
  const types = sent.map(({ role, content }) => [role, ...[...content].map((part) => Object(part).type)]);
  expect(types).toEqual([
    ["user", "text"],
    ["assistant", "reasoning", "text"],
    ["user", "text"],
  ]);
});

it("tells a model what it has said in earlier turns, which its provider may have forgotten", async () => {
  const reply = (id: string): UIMessage => {
    // An OpenAI item id refers to something kept at the provider, while a Google thought signature
    // carries its content along.
    const providerMetadata = { openai: { itemId: `${id}-said` }, google: { thoughtSignature: `${id}-signed` } };
    const call = { toolCallId: id, state: "output-available", input: {}, output: {} } as const;
    const parts: UIMessage["parts"] = [
      { type: "reasoning", text: "Hm", providerMetadata },
      { type: "text", text: "Sure", providerMetadata },
      { type: "tool-edit_tracks", ...call, callProviderMetadata: providerMetadata },
    ];
    return { id, role: "assistant", parts };
  };
  const messages = [asked, reply("old"), { ...asked, id: "u2" }, reply("new")];
  const sent = JSON.stringify(await modelMessagesOf(messages, { turnAudio: [] }));
  // Of the earlier turn the item id is dropped and the signature stays. The latest turn keeps its
  // item id.
  expect(["old-said", "old-signed", "new-said"].map((id) => sent.includes(id))).toEqual([false, true, true]);
});

it("says why a call failed that can't be read, without its text", async () => {
  const told = async (input: string) => {
    const tool = { type: "tool-edit_ravoscript", toolCallId: "c" } as const;
    // The error repeats the whole input, here about 75,000 characters of notes. Passing it on
    // would fill the model with its own broken call.
    const text = `AI_InvalidToolInputError: AI_JSONParseError: JSON parsing failed: Text: ${input}.\nError message: `;
    // Promise.try turns the exception from JSON.parse into a rejection, so the message is the one
    // that this runtime really gives for the input. None of the inputs below can be parsed.
    const errorText = text + (await Promise.try(JSON.parse, input).catch(String));
    const part = { ...tool, state: "output-error", input, errorText } as const;
    const messages = await modelMessagesOf([asked, { id: "a", role: "assistant", parts: [part] }], { turnAudio: [] });
    // The notes must be gone from the call's input as well as from the error text.
    expect(JSON.stringify(messages)).not.toContain("N: C4");
    return JSON.stringify(messages);
  };
  const notes = "N: C4 @1:1 → 1 ".repeat(5000);
  // Three places where writing can stop: within the string, after its closing quote, and after a
  // comma. In all of them the object isn't closed, which points to a call that was too long.
  for (const cut of [`{"text": "${notes}`, `{"text": "${notes}"`, `{"text": "${notes}",`]) {
    expect(await told(cut)).toContain("write less in each call");
  }
  // These are complete but malformed, by a trailing comma or a code fence, so advice to write less
  // would mislead.
  for (const odd of [`{"text": "${notes}",}`, `\`\`\`json\n{"text": "${notes}"}\n\`\`\``]) {
    expect(await told(odd)).toContain("isn't valid JSON");
  }
});

it("leaves out what was read first when a single turn fills the model", () => {
  const read = (toolCallId: string, length: number) => ({
    type: "tool-inspect_clip" as const,
    toolCallId,
    state: "output-available" as const,
    input: {},
    output: { status: "success", data: { ravoscript: "N".repeat(length) } },
  });
  const turnOf = (length: number): UIMessage[] => [
    asked,
    {
      id: "a",
      role: "assistant",
      parts: ["1", "2", "3", "4"].flatMap((id) => [{ type: "step-start" as const }, read(id, length)]),
    },
  ];
  // The reply is the message at index 1. A reading counts as left out when `leftOut` stands in
  // place of its data.
  const leftOutOf = (messages: readonly UIMessage[], window = CONTEXT_WINDOW_TOKENS) =>
    withoutFirstReadings(messages, window)[1]!.parts.flatMap((part) =>
      "output" in part && "leftOut" in (part.output as object) ? part.toolCallId : [],
    );
  expect(leftOutOf(turnOf(100_000))).toEqual([]);
  // Four readings of 185,000 characters don't fit together, and the oldest two make room. At
  // 100,000 each, all of them stay.
  expect(leftOutOf(turnOf(185_000))).toEqual(["1", "2"]);
  // The newest reading stays however long it is, since the model has yet to answer it.
  expect(leftOutOf(turnOf(900_000))).toEqual(["1", "2", "3"]);

  const windows = createModelWindows();
  // A refused turn of four times 12,000 characters lowers the window assumed for this user and
  // model. Measured by that, four times 7200 is too much, while four times 6000 fits.
  windows.refuse("user", "small", turnOf(12_000));
  expect(leftOutOf(turnOf(7200), windows.tokensOf("user", "small"))).toEqual(["1", "2"]);
  expect(leftOutOf(turnOf(6000), windows.tokensOf("user", "small"))).toEqual([]);
});

it("condenses what a model has refused as too long", async () => {
  const windows = createModelWindows();
  const compactor = createCompactor();
  // One such message has 60,000 characters. The two older turns come to some 120,000, more than
  // the 110,000 that the summarizing function below accepts.
  const said: UIMessage = { ...asked, parts: [{ type: "text", text: "la ".repeat(20_000) }] };
  const chat = [1, 2, 3].flatMap((turn) => [
    { ...said, id: `u${turn}` },
    { ...answered({}), id: `a${turn}` },
  ]);
  // Refuses the whole older part at first, and takes the shorter end of it that the compactor
  // sends next.
  const summarize = async (text: string) => {
    const refusal = { message: "prompt is too long", url: "", requestBodyValues: {}, statusCode: 400 };
    if (text.length > 110_000) throw new APICallError(refusal);
    return "Short.";
  };
  // Answers with nothing where the other one fails. An empty text has to lead to the same second
  // attempt.
  const withoutRoomForMore = async (text: string) => summarize(text).catch(() => "");
  const compact = (chatId = "chat", ask = summarize) =>
    compactor.compact(chatId, windows.tokensOf("user", "small"), chat, new Set(), ask);
  // Under the usual window the chat isn't due yet. Once the model has refused it, the same
  // messages are.
  expect((await compact()).isCompacted).toBe(false);
  windows.refuse("user", "small", chat);
  const condensed = [expect.stringMatching("summary"), "u3", "a3"];
  expect((await compact()).messages.map(({ id }) => id)).toEqual(condensed);
  // Another chat id is needed here, because the compactor would reuse the summary it holds for
  // “chat” and not ask at all.
  expect((await compact("other", withoutRoomForMore)).messages.map(({ id }) => id)).toEqual(condensed);
  // Nobody else's, and not for good.
  expect(windows.tokensOf("user", "other")).toBe(CONTEXT_WINDOW_TOKENS);
  expect(windows.tokensOf("another", "small")).toBe(CONTEXT_WINDOW_TOKENS);
  // What was learned from a refusal has lapsed a day later, and the usual window counts again.
  vi.useFakeTimers({ now: Date.now() + 24 * 60 * 60 * 1000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(windows.tokensOf("user", "small")).toBe(CONTEXT_WINDOW_TOKENS);
});

/**
 * The 754 seconds are the 12:34 that the model is told of. The file's id stands in the part twice,
 * as attachment and as asset.
 */
const attached = (attachmentId: string) => {
  const summary = { format: "wav", durationSeconds: 754, sampleRate: 48_000, channels: 2 };
  const file = { fileName: "Take.wav", mediaType: "audio/wav", byteLength: 1024, kind: "audio", summary };
  return { type: "data-attachment", data: { version: 1, attachmentId, assetId: attachmentId, ...file } } as const;
};

it("puts each attached sound that the model can hear behind the words that announce it", async () => {
  const ids = Array.from({ length: 3 }, () => crypto.randomUUID());
  const heard = (attachmentId: string, sentSeconds: number) =>
    ({ attachmentId, mediaType: "audio/mpeg", data: btoa(attachmentId), sentSeconds, totalSeconds: 754 }) as const;
  const messages: UIMessage[] = [
    { ...asked, parts: [...asked.parts, attached(ids[0]!), attached(ids[1]!)] },
    { id: "s", role: "user", metadata: { isSteerGuidance: true }, parts: [attached(ids[2]!)] },
  ];
  // The first file has no sound to send, the second is cut to 600 of its 754 seconds, and the
  // third is whole.
  const turnAudio = [heard(ids[1]!, 600), heard(ids[2]!, 754)];
  const told = await modelMessagesOf(messages, { clientContext: {}, turnAudio });
  const sound = (id: string) => ({ type: "file", mediaType: "audio/mpeg", data: btoa(id) });
  const words = (text: RegExp) => ({ type: "text", text: expect.stringMatching(text) });
  // The order matters: a sound has no name of its own, so the words right before it must say which
  // file it is. Text ending in “stereo” shows that a whole sound gets no note about its length.
  expect(told.map(({ content }) => content)).toEqual([
    [
      words(/^<studio-state>/),
      words(/^Louder$/),
      words(/contents not shown/),
      words(/audio follows.*the first 10:00 of 12:34/s),
      sound(ids[1]!),
    ],
    [words(/audio follows.*stereo$/s), sound(ids[2]!)],
  ]);
});

it("asks without a sound that is too long for the model, and says so", async () => {
  const tooLong = { message: "prompt is too long", url: "", requestBodyValues: {}, statusCode: 400 };
  // Holds the prompts that reached the model, and hides the message of the same name above.
  const asked: string[] = [];
  const model = new MockLanguageModelV4({
    async doStream({ prompt }) {
      asked.push(JSON.stringify(prompt));
      if (asked.length === 1) throw new APICallError(tooLong);
      return { stream: simulateReadableStream({ chunks: [] }) };
    },
  });
  const sound = { type: "file", mediaType: "audio/mpeg", data: btoa("sound") } as const;
  const messages = [{ role: "user" as const, content: [{ type: "text" as const, text: "Like this" }, sound] }];
  const wrapped = wrapLanguageModel({ model, middleware: SOUNDS_THAT_FIT });
  await streamText({ model: wrapped, messages, onError: () => {} }).consumeStream();
  // streamText doesn't repeat a request refused with status 400, so the second one comes from the
  // middleware.
  expect(asked).toHaveLength(2);
  expect(asked[1]).toMatch(/Like this.*you don't hear it/);
  expect(asked[1]).not.toContain("audio/mpeg");
});

// A cancelled call may have done its work before it was broken off, and the model must not take it
// for undone. Other errors pass unchanged.
it("says of a call that was broken off that its change may have been made", async () => {
  const call = { type: "tool-edit_tracks", toolCallId: "c", state: "output-error", input: {} } as const;
  const resultOf = async (errorText: string) =>
    (await told([asked, { id: "a", role: "assistant", parts: [{ ...call, errorText }] }])).result;
  expect(await resultOf("Cancelled")).toMatch(/may be in the project/);
  expect(await resultOf("No such track")).toBe("No such track");
});

it("leaves out of a result what only the page needs, and says when its change was taken back", async () => {
  const bands = [{ id: "sub", lowHz: 20, energy: { value: null, unit: "dBFS" } }];
  const level = { samplePeak: { value: -3, unit: "dBFS" }, bands };
  const points = [0, 4].map((timeBeats) => ({ timeBeats, value: 1 }));
  const messages = [
    asked,
    answered({
      status: "success",
      runId: "r",
      stepId: "s",
      operationIds: ["o"],
      affected: [{ kind: "track", id: "t" }],
      data: { projectRevision: 3, version: 2, level, warnings: ["Mind this."], trackNames: [], clipNames: [] },
      changes: [
        { path: "tracks.t.effects.reverb.wet", before: 0, after: 0.3 },
        { path: "tracks.t.version", before: 1, after: 2 },
        { path: "automationLanes.l.points", before: [], after: points },
      ],
      revert: { supported: true, operationIds: ["o"] },
    }),
  ];
  // Measured values lose their units, bands are keyed by id, and empty lists go. Changes become a
  // map from path to new value: the track's prefix and its version are dropped, and a list of
  // points is told by its count.
  const short = {
    status: "success",
    data: { version: 2, level: { samplePeak: -3, bands: { sub: null } }, warnings: ["Mind this."] },
    changes: { "effects.reverb.wet": 0.3, "automationLanes.l.points": "2 points" },
  };
  expect((await told(messages, {})).result).toEqual(short);
  // The same result gets one more field when its operation is among those taken back.
  expect((await told(messages, { revertedOperationIds: ["o"] })).result).toEqual({
    ...short,
    takenBack: expect.stringContaining("undone"),
  });
});

it("condenses a long chat without telling of changes that were undone or broken off as if they stood", async () => {
  const long: UIMessage = { ...asked, parts: [{ type: "text", text: "la ".repeat(1_000_000) }] };
  // Fifty changes exceed the 400 characters that compaction asks for of a tool's field, so this
  // checks that the note about undoing survives the shortening.
  const changes = Array.from({ length: 50 }, (_, index) => ({ path: `tracks.t.effects.${index}`, after: index }));
  const broken = {
    type: "tool-edit_tracks",
    toolCallId: "b",
    state: "output-error",
    input: {},
    errorText: "Cancelled",
  };
  const messages = [
    answered({ status: "success", operationIds: ["o"], changes }),
    { id: "b", role: "assistant", parts: [broken] } as UIMessage,
    ...Array.from({ length: 8 }, () => long),
  ];
  let told = "";
  // Each call gets a new compactor, as a summary held from the first would change what the second
  // one starts with.
  const condense = (summary: string) =>
    createCompactor().compact("chat", CONTEXT_WINDOW_TOKENS, messages, new Set(["o"]), async (text) => {
      told = text;
      return summary;
    });
  await condense("Short.");
  expect(told).toContain("undone this change");
  expect(told).toContain("Broken off");
  expect(told).not.toContain("error=Cancelled");
  // A blank summary is asked for once more with the end of the chat. When that is blank too, the
  // messages come back as they were.
  expect(await condense(" ")).toEqual({ messages, isCompacted: false });
});

it("says with a summary which of its changes the user has undone since", async () => {
  const compactor = createCompactor();
  const say = (id: string, text: string): UIMessage => ({ ...asked, id, parts: [{ type: "text", text }] });
  const older = [say("u1", "Louder bass"), answered({ operationIds: ["o1", "o2"] }), say("u2", "Slower")];
  const changed = { ...answered({ operationIds: ["o3"] }), id: "a2" };
  const chat = [...older, changed, say("long", "la ".repeat(400_000)), say("now", "Hm")];
  const heard: string[] = [];
  const sent = async (messages: readonly UIMessage[], ...undone: string[]) => {
    // push returns the new length, so the summaries are numbered: “Short 1.”, then “Short 2.”.
    const summarize = async (text: string) => `Short ${heard.push(text)}.`;
    const { messages: condensed } = await compactor.compact(
      "chat",
      CONTEXT_WINDOW_TOKENS,
      messages,
      new Set(undone),
      summarize,
    );
    return (await told([...condensed], { revertedOperationIds: undone })).state;
  };
  // o3 was undone before condensing, so the summarized text tells of it already and the summary
  // needs no note.
  expect(await sent(chat, "o3")).not.toContain("undone");
  // o2 is one of two operations behind “Louder bass”. Undoing one is enough for the note, which is
  // added to the held summary without asking for another.
  expect(await sent(chat, "o3", "o2")).toMatch(/has undone changes that you made for “Louder bass”\./);
  // The next summary is told, and says it itself.
  const longer = [...chat, say("longer", "la ".repeat(400_000)), say("then", "Well")];
  expect(await sent(longer, "o3", "o2")).not.toContain("undone");
  // Two texts for three requests. The second holds the first summary with its note on the next
  // line, so the new summary can take the undoing in.
  expect(heard).toEqual([expect.anything(), expect.stringMatching(/Short 1\.\n.*“Louder bass”/)]);
});

it("goes on naming attached files after their messages were condensed", async () => {
  const compactor = createCompactor();
  const say = (id: string, words: number): UIMessage => ({
    ...asked,
    id,
    parts: [{ type: "text", text: "la ".repeat(words) }],
  });
  const file = crypto.randomUUID();
  const chat = [{ ...asked, parts: [...asked.parts, attached(file)] }, say("long", 400_000), say("now", 1)];
  // In the longer chat the first summary is itself condensed, so the file has to be handed on from
  // one summary to the next.
  for (const messages of [chat, [...chat, say("longer", 400_000), say("then", 1)]]) {
    const condensed = await compactor.compact("chat", CONTEXT_WINDOW_TOKENS, messages, new Set(), async () => "Short.");
    expect(condensed.isCompacted).toBe(true);
    // Splitting by the id gives two pieces when it occurs exactly once: neither lost nor repeated.
    expect(JSON.stringify(await modelMessagesOf(condensed.messages, { turnAudio: [] })).split(file)).toHaveLength(2);
  }
});

it("condenses a chat once when two devices ask in it at the same time", async () => {
  const compactor = createCompactor();
  const long = [..."abc"].map(
    (id): UIMessage => ({ ...asked, id, parts: [{ type: "text", text: "la ".repeat(200_000) }] }),
  );
  const summarize = vi.fn(async () => "Short.");
  const condense = (id: string) =>
    compactor.compact("chat", CONTEXT_WINDOW_TOKENS, [...long, { ...asked, id }], new Set(), summarize);
  // The first call registers its summary as under way before it first waits, so the second one
  // finds it and waits as well. Both chats hold the last condensed message, which is how the
  // second can use the same summary.
  const [here, there] = await Promise.all([condense("here"), condense("there")]);
  expect(summarize).toHaveBeenCalledOnce();
  expect(there.messages[0]).toBe(here.messages[0]);
});

it("condenses a long chat again when few messages have filled it since", async () => {
  const compactor = createCompactor();
  const say = (id: string, words: number): UIMessage => ({
    ...asked,
    id,
    parts: [{ type: "text", text: "la ".repeat(words) }],
  });
  const short = [say("a", 400_000), say("b", 1)];
  const condensed = await createCompactor().compact(
    "short",
    CONTEXT_WINDOW_TOKENS,
    short,
    new Set(),
    async () => "Short.",
  );
  expect(condensed.isCompacted).toBe(true);
  // The count after condensing must be below that of the whole chat, and without a summary at the
  // start there is none.
  expect(condensedTokensOf(condensed.messages)).toBeLessThan(estimateContext({ messages: short }).historyTokens);
  expect(condensedTokensOf(short)).toBeUndefined();
  const long = Array.from({ length: 9 }, (_, index) => say(`${index}`, 100_000));
  const summarize = vi.fn(async () => "Short.");
  // Counts the messages that are left: the summary and those kept behind it.
  const condense = async (messages: readonly UIMessage[]) =>
    (await compactor.compact("chat", CONTEXT_WINDOW_TOKENS, messages, new Set(), summarize)).messages.length;
  const kept = await condense(long);
  expect(kept).toBeLessThan(9);
  const filledAgain = [...long, say("huge", 1_000_000), say("next", 1)];
  // Without a new summary, the one before still stands for what it has condensed.
  vi.spyOn(console, "warn").mockReturnValueOnce();
  // This failure isn't about length, so there is no second attempt with a shorter text.
  summarize.mockRejectedValueOnce(new Error("Too many requests"));
  // The held summary still replaces what it did before, and the two new messages follow it.
  expect(await condense(filledAgain)).toBe(kept + 2);
  // The next request succeeds, and leaves the new summary with “next” behind it.
  expect(await condense(filledAgain)).toBe(2);

  // A newest message that fills the model by itself leaves only the summary to condense.
  const filled = [...long, say("huge", 1_000_000), say("next", 1_000_000)];
  // The held summary ends with “huge”, so it and “next” remain. Condensing a summary alone is
  // refused, however full the model is.
  for (const _ of [1, 2]) expect(await condense(filled)).toBe(2);
  // One call for the long chat, one that failed, and one that succeeded: the two requests just
  // before added none.
  expect(summarize).toHaveBeenCalledTimes(3);
});
