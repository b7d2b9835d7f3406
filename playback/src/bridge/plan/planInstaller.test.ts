import type { PlaybackPlan } from "@corvane/agent";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { audioGeneration } from "@corvane/project-ops";
import { testAudioClip } from "@corvane/project-ops/testing/audioClips.ts";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SidecarClient } from "../../host/client/sidecarClient.ts";
import { buildAudioEngineConfig } from "../../host/commands/engineConfig.ts";
import type { PlaybackAudioRequest } from "../../host/commands/playbackAudioRequest.ts";
import { MockSidecarTransport } from "../../host/inPageHost/mockSidecarTransport.ts";
import type { PlaybackPlanNotesMode } from "../../host/transport/playbackControls.ts";
import { transportSlice } from "../../host/transport/transportSlice.ts";
import { ExportRoutingBuilder } from "../../plans/offline/exportRoutingBuilder.ts";
import { notesAt } from "../../plans/testing/plannedSong.ts";
import { projectState } from "../../plans/testing/projectState.ts";
import type { PlaybackRefreshResult } from "../../sampler/playbackRefresh.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import { BridgeState } from "../bridgeState.ts";
import { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";
import { partsWith } from "../testing/partsWith.ts";
import { PlaybackPlanInstaller } from "./playbackPlanInstaller.ts";

/**
 * Set before a test and called after it, so that the store slices bound for one test don't stay
 * bound for the next.
 */
let unbindSlices: () => void;
beforeEach(() => {
  unbindSlices = composeStoreSlices(transportSlice, parameterInteractionSlice).bind();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  unbindSlices();
  vi.restoreAllMocks();
});

/**
 * Its audio generation shows up as v7 in the expected strings, and the later numbers count up from
 * there: one edit gives v8.
 */
const SONG = projectState([testTrack(1)], [testClip(1, { ravoscript: notesAt("1:1") })]);
const request = (reason: string, more: Partial<PlaybackAudioRequest> = {}) => ({
  reason,
  instrumentTrackIds: [],
  ...more,
});

/**
 * Must be awaited, since the client is configured before the installer gets it. Options that
 * aren't used here are passed on to the bridge's options, so a test can add callbacks such as
 * isAheadOfStore or adoptWhilePlaying.
 */
async function startInstaller({
  whileBuilding = () => {},
  isRegistered = true,
  ...options
}: Partial<BridgeParts["options"]> & { whileBuilding?: () => void; isRegistered?: boolean } = {}) {
  const transport = new MockSidecarTransport();
  const client = new SidecarClient({ transport });
  await client.configure(buildAudioEngineConfig(48_000));
  const send = vi.spyOn(transport, "send");
  // A holder rather than a plain value: readProjectState reads the property at each call, so
  // assigning a new project is seen by a build that is already under way.
  const studio = { project: SONG };
  const player = new MultiTrackPlayer();
  const state = new BridgeState();
  state.player = player;
  const parts = partsWith({
    client,
    state,
    commandBatch: { awaitQueue: async () => {} },
    options: { readProjectState: () => studio.project, ...options },
    patches: { applyPatchOverlaysThePlanDidNotCarry: () => {} },
    planFollowUp: { onPlaybackPlanInstalled: () => {} },
    planInstaller: { request: (request: PlaybackAudioRequest) => installer.request(request) },
    readiness: { sampleRate: 48_000 },
    routingBuilder: new ExportRoutingBuilder(),
    sampleSession: {
      createRegisterSampleAssetHandler: () => async () => ({ ok: isRegistered, decoded: isRegistered }),
      // The hook runs after a build has picked its project and before its plan is done. An edit
      // made here is thus found by the check that follows the build, and an error thrown here
      // fails the build itself.
      async resolvePlanSampleBufferIds() {
        whileBuilding();
        return new Map();
      },
    },
    wirePrep: { routeUnroutedSamplerTracks: () => {} },
  });
  // The request closure above names this constant before it is initialised. That works only
  // because nothing calls the closure until the constructor has returned.
  const installer: PlaybackPlanInstaller = new PlaybackPlanInstaller(parts);
  // Makes a new project object with the generation raised by one and the entities shared, so the
  // revision changes while the tracks map keeps its identity.
  const edit = () => {
    studio.project = { ...studio.project, audioGeneration: audioGeneration(studio.project.audioGeneration + 1) };
  };
  // Passes the project as it is at the call. The notes, though empty, matter: they give the
  // installer the context without which a request can't build.
  const refresh = (playbackPlanNotesMode: PlaybackPlanNotesMode = "full-project") =>
    installer.refreshFromProject({ store: studio.project, player, notesByTrack: {}, playbackPlanNotesMode });
  /** What the host was sent since the last look: how, and which version of the song, at which tempo. */
  const sent = () => {
    const plans = send.mock.calls.flatMap(([message]) => {
      if (message.type === "clear_playback_plan") return "clear";
      if (message.type !== "install_playback_plan" && message.type !== "replace_playback_plan") return [];
      const { revisionId, tempoMap } = message.plan;
      // The message "install_playback_plan" for a revision ending in "-v7" at tempo 120 becomes
      // "install v7 at 120".
      return `${message.type.split("_")[0]} ${revisionId.split("-").at(-1)} at ${tempoMap[0]!.bpm}`;
    });
    // Without this, a later look would list the earlier plans again.
    send.mockClear();
    return plans;
  };
  return { installer, client, player, state, studio, edit, refresh, sent, sampleSession: parts.sampleSession };
}

it("sends what is new, and what was asked for", async () => {
  const { installer, edit, refresh, sent, state } = await startInstaller();
  // No refresh has handed over notes yet, so the build is refused before anything is taken, and
  // the request stays outstanding.
  expect(await installer.request(request("automation"))).toEqual({
    ok: false,
    reason: "Playback plan refresh context is not available",
  });
  await refresh();
  // The first refresh has served the outstanding request, so this one finds the same revision,
  // tempo and mode with the host and sends nothing.
  await refresh();
  expect(sent()).toEqual(["install v7 at 120"]);
  const fence = installer.playFence()!;

  // The revision is still v7, but an outstanding request forces the send.
  await installer.request(request("effect-change"));
  edit();
  await refresh();
  expect(sent()).toEqual(["replace v7 at 120", "replace v8 at 120"]);
  expect(installer.playFence()!.audioGeneration).toBeGreaterThan(fence.audioGeneration);

  // This reason waits for the next play: the request is only recorded, and the next refresh sends
  // v8 again because of it.
  expect(await installer.request(request("output-device"))).toEqual({ ok: true });
  expect([sent(), installer.hasOutstandingRequest()]).toEqual([[], true]);
  await refresh();
  await installer.request(request("tempo-drag", { tempoOverrideBpm: 93 }));
  expect(sent()).toEqual(["replace v8 at 120", "replace v8 at 93"]);

  // Clearing also forgets the installed plan, which is why the next refresh installs instead of
  // replacing.
  expect(await installer.clearHostPlan()).toBe(true);
  await refresh();
  expect(sent()).toEqual(["clear", "install v8 at 120"]);
  state.isDisposed = true;
  expect(await refresh()).toEqual({ ok: false, reason: "Native audio sidecar is disposed" });
});

it("follows a project that changes during the build, and drops the plan of one that was closed", async () => {
  let during = () => {};
  const { installer, edit, refresh, sent, studio } = await startInstaller({ whileBuilding: () => during() });
  // The project moves on in all three passes: v7 is dropped for v8 and v8 for v9. The third pass
  // is the last allowed, so v9 is sent although the store is at v10 by then.
  during = edit;
  await refresh();
  expect(sent()).toEqual(["install v9 at 120"]);
  // Disarms itself first, so only one build fails. The edit to v11 makes that error count as
  // outdated, and the second pass builds v11.
  during = () => {
    during = () => {};
    edit();
    throw new Error("The instrument is another one by now");
  };
  expect(await refresh()).toEqual({ ok: true });
  expect([sent(), installer.getLastFailureReason()]).toEqual([["replace v11 at 120"], null]);
  edit();
  during = () => {
    studio.project = { ...SONG, projectId: "other", audioGeneration: audioGeneration(1) };
  };
  expect(await refresh()).toEqual({ ok: true });
  expect(sent()).toEqual([]);

  // Its generations are lower than those of the song before.
  during = () => {};
  // Generation 1 gets past the installed 11 because the sender compares generations only within
  // one project id.
  await refresh();
  expect(sent()).toEqual(["replace v1 at 120"]);
  // The host begins anew, and this plan with it.
  edit();
  // Forgetting raises the sender's epoch. The plan was begun under the old one, so it is dropped
  // just before it would go to the client.
  during = () => installer.clearFingerprint();
  await refresh();
  expect([sent(), installer.hasInstalledPlan()]).toEqual([[], false]);
});

it("builds again when the edit that an instrument has followed is stored during the build", async () => {
  const { refresh, sent, studio } = await startInstaller({
    whileBuilding() {
      if (studio.project !== SONG) return;
      // A copy with the same content is enough: the installer compares the map by identity. The
      // generation stays at 7, so the tracks alone tell that the error belongs to an older state.
      const tracks = new Map(SONG.entities.tracks);
      studio.project = { ...SONG, entities: { ...SONG.entities, tracks } };
      throw new Error("The sampler plays another sample than the track has");
    },
  });
  expect(await refresh()).toEqual({ ok: true });
  expect(sent()).toEqual(["install v7 at 120"]);
});

it("tells of a plan that can't be built, but not while an edit that an instrument has followed is on its way", async () => {
  let isAhead = true;
  const { installer, refresh } = await startInstaller({
    isAheadOfStore: () => isAhead,
    whileBuilding() {
      throw new Error("The sampler plays another sample than the track has");
    },
  });
  // The caller still gets the failure; only the stored reason is held back.
  expect([(await refresh()).ok, installer.getLastFailureReason()]).toEqual([false, null]);
  isAhead = false;
  await refresh();
  expect(installer.getLastFailureReason()).toContain("another sample");
});

it("ignores an answer that comes after that of a newer plan", async () => {
  const { installer, client, refresh, sent } = await startInstaller();
  await refresh();
  const plan = { ...(await planOf(client, refresh, installer)), revisionId: "first" };
  sent();
  // Bound before the spy takes the method's place; otherwise the delayed version couldn't reach
  // the real one.
  const replace = client.replacePlaybackPlan.bind(client);
  let answer = () => {};
  vi.spyOn(client, "replacePlaybackPlan").mockImplementationOnce(async (...given) => {
    const result = await replace(...given);
    await new Promise<void>((resolve) => (answer = resolve));
    return result;
  });
  // Not awaited, since its answer is held back. It has the lower send generation, so once the
  // second plan is installed the late answer counts as superseded and the fence stays.
  const late = installer.replace(plan);
  await installer.replace({ ...plan, revisionId: "second" });
  const fence = installer.playFence();
  answer();
  expect(await late).toEqual({ ok: true });
  expect(installer.playFence()).toEqual(fence);
});

async function planOf(client: SidecarClient, refresh: () => Promise<unknown>, installer: PlaybackPlanInstaller) {
  const install = vi.spyOn(client, "installPlaybackPlan");
  // With the installed plan forgotten, the refresh must go through installPlaybackPlan, where the
  // spy catches the built plan.
  installer.clearFingerprint();
  await refresh();
  return install.mock.calls[0]![0] as PlaybackPlan;
}

it("asks again for what has failed, and says why", async () => {
  const { installer, client, refresh, sent } = await startInstaller();
  await refresh();
  const refusal = { code: "invalid_request", message: "no room", recoverable: true };
  vi.spyOn(client, "replacePlaybackPlan").mockResolvedValueOnce({ ok: false, error: refusal });
  expect(await installer.request(request("effect-change"))).toEqual({ ok: false, reason: "no room" });
  // A failed attempt puts back the request it took, unless the host's plan was forgotten
  // meanwhile. That is what makes the next refresh send v7 again.
  expect([installer.getLastFailureReason(), installer.hasOutstandingRequest()]).toEqual(["no room", true]);
  sent();
  await refresh();
  expect([sent(), installer.getLastFailureReason()]).toEqual([["replace v7 at 120"], null]);
});

it("sends the same revision again while a track waits for its samples", async () => {
  const { installer, refresh, sent, studio } = await startInstaller();
  const clips = [1, 2].map((track) => testClip(track, { trackId: uuid("a", track), ravoscript: notesAt("1:1") }));
  studio.project = projectState([testTrack(1), testTrack(2, { presetId: "GrandPiano:default" })], clips);
  await refresh();
  expect(installer.pendingTracks()).toEqual([
    { trackId: uuid("a", 2), projectId: "song", cause: "sampler-loading", assetIds: [] },
  ]);
  // A pending track counts as outstanding, so the matching revision neither skips the build nor
  // stops the send.
  await refresh();
  expect(sent()).toEqual(["install v7 at 120", "replace v7 at 120"]);
});

it("plays without a recording that isn't here, and tells of it", async () => {
  const reportAssets = vi.fn();
  const isAssetLocallyPresent = vi.fn(async () => false);
  const { installer, refresh, sent, studio } = await startInstaller({
    reportAssets,
    isAssetLocallyPresent,
    isRegistered: false,
  });
  const clip = testAudioClip(2);
  const clips = [testClip(1, { ravoscript: notesAt("1:1") }), { ...clip, trackId: uuid("a", 2) }];
  studio.project = projectState([testTrack(1), testTrack(2, { trackKind: "audio" })], clips);
  await refresh();
  const { assetId } = clip.asset!;
  expect(reportAssets.mock.calls).toEqual([
    [{ projectId: "song", omittedAssetIds: [assetId], overCapacityAssetIds: [] }],
  ]);
  expect([sent(), installer.hasOutstandingRequest()]).toEqual([["install v7 at 120"], true]);
  // The omitted recording left an adoption request behind. Without it this refresh would take v7
  // as already played and never get to the registration that is refused here.
  isAssetLocallyPresent.mockResolvedValue(true);
  expect(await refresh()).toEqual({
    ok: false,
    reason: `Failed to register project audio asset "${assetId}" with the native host.`,
  });
});

it("tells of an oscillator's sample that is still to come, so that the plan follows when it is here", async () => {
  const reportAssets = vi.fn();
  const { refresh, sampleSession } = await startInstaller({ reportAssets, isAssetLocallyPresent: async () => false });
  vi.spyOn(sampleSession, "resolvePlanSampleBufferIds").mockImplementation(async (_, onUnavailable) => {
    // Of these three ids only "awaited" is to be reported: "kick" isn't a project sample, and
    // "lost" is unavailable rather than loading.
    onUnavailable(uuid("a", 1), ["kick", "project:song:awaited:hash:9"], "loading");
    onUnavailable(uuid("a", 2), ["project:song:lost:hash:9"], "unavailable");
    return new Map();
  });
  await refresh();
  expect(reportAssets).toHaveBeenCalledWith({
    projectId: "song",
    omittedAssetIds: ["awaited"],
    overCapacityAssetIds: [],
  });
});

it("asks anew at the next play for an oscillator's sample that the network has kept back", async () => {
  const { installer, refresh, sampleSession } = await startInstaller({});
  const resolve = vi.spyOn(sampleSession, "resolvePlanSampleBufferIds");
  // Applies to one call; the second refresh gets the empty answer of the stub, so no track is left
  // pending.
  resolve.mockImplementationOnce(async (_, onUnavailable) => {
    onUnavailable(uuid("a", 1), ["kick"], "loading");
    return new Map();
  });
  await refresh();
  expect(installer.hasOutstandingRequest()).toBe(true);
  await refresh();
  expect(installer.hasOutstandingRequest()).toBe(false);
});

it("lets the song that plays take over an edit, but never a tempo that the edit waits for", async () => {
  const rounds: ((result: PlaybackRefreshResult) => void)[] = [];
  let isPlaying = true;
  const adoptWhilePlaying = () =>
    isPlaying ? new Promise<PlaybackRefreshResult>((resolve) => rounds.push(resolve)) : null;
  const { installer, refresh, sent } = await startInstaller({ adoptWhilePlaying });
  await refresh();
  sent();
  const move = request("automation", { geometry: true });
  const edits = [installer.request(move), installer.request(move)];
  // A request with a tempo has no geometry flag, so it goes straight to a build while the first
  // round is still unanswered. It takes the outstanding edits along.
  await installer.request(request("tempo-drag", { tempoOverrideBpm: 90 }));
  expect([sent(), rounds.length]).toEqual([["replace v7 at 90"], 1]);
  rounds[0]!({ ok: true });
  // The second edit came during the first round and needs a round of its own, which starts only
  // after the first is answered. Both edits end with the answer of that later round.
  await vi.waitFor(() => expect(rounds).toHaveLength(2));
  rounds[1]!({ ok: false, message: "gone" });
  expect(await Promise.all(edits)).toEqual(Array(2).fill({ ok: false, reason: "gone" }));

  isPlaying = false;
  // The drag's request was used up by its own build, so no override is left and the tempo returns
  // from 90 to the project's 120.
  await Promise.all([installer.request(move), installer.request(move), installer.request(move)]);
  // They came before the first was under way.
  expect(sent()).toEqual(["replace v7 at 120"]);
});

it("goes on with notes that are only listened to while the song is edited", async () => {
  const adoptWhilePlaying = vi.fn(async () => ({ ok: true }));
  const { installer, refresh, edit, sent } = await startInstaller({ adoptWhilePlaying });
  const move = request("adoption", { geometry: true });
  await refresh("trusted-isolated-notes");
  edit();
  sent();
  // While isolated notes are installed the adoption callback isn't asked at all, and the request
  // falls back to an ordinary build in the same notes mode.
  expect(await installer.request(move)).toEqual({ ok: true });
  expect([adoptWhilePlaying.mock.calls.length, sent()]).toEqual([0, ["replace v8 at 120"]]);
  // The host has v8 already, but a plan of isolated notes matches no probe, so the song is sent
  // and edits can be adopted again.
  await refresh();
  await installer.request(move);
  expect(adoptWhilePlaying).toHaveBeenCalledOnce();
});
