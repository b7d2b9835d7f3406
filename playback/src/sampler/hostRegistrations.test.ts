/*
 * Pins down how sounds reach the host from three sides: the recordings on a project's audio
 * tracks, the sources in a synthesizer patch, and built-in samples that must first lie on the
 * host's disk. In each test a mock stands in for the host, and both the outcome and the requests
 * the mock received are checked. The tests share only the asset helper and the clean-up that runs
 * after each of them.
 */
import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import {
  DEFAULT_SYNTH_PATCH,
  getSynthCuratedSource,
  type ProjectAssetReference,
  type SynthSampleReference,
} from "@corvane/sound-catalog";
import { afterEach, expect, it, vi } from "vitest";
import { projectState } from "../plans/testing/projectState.ts";
import {
  curatedSynthSampleSource,
  materializeCuratedSynthSample,
  type RegisterSampleAsset,
  registerProjectAudioAssets,
  SynthSampleBufferRegistry,
} from "./index.ts";

const assetOf = (assetId: string): ProjectAssetReference => ({
  assetId,
  contentHash: `hash-${assetId}`,
  byteLength: 7,
});

// Without this, the replaced global `caches` of the last test would outlive it.
afterEach(() => vi.unstubAllGlobals());

it("gives the host each recording of the audio tracks once, and says what the song has to do without", async () => {
  const track = (id: string, trackKind = "audio") => ({ id, trackKind }) as TrackRecord;
  const clip = (trackId: string, assetId: string) =>
    ({ id: `${trackId}-${assetId}`, trackId, asset: assetOf(assetId) }) as ClipRecord;
  // Six clips lead to four requests: "a" lies on two tracks but is asked for once, and the clip on
  // the MIDI track is passed over.
  const store = projectState(
    [track("one"), track("two"), track("keys", "midi")],
    [
      clip("one", "a"),
      clip("two", "a"),
      clip("two", "full"),
      clip("two", "locked"),
      clip("two", "away"),
      clip("keys", "midi"),
    ],
  );
  // An asset without an entry in the table, here "away", falls back to "not_found".
  const registerSampleAsset = vi.fn<RegisterSampleAsset>(async ({ assetId }) => {
    if (assetId === "project-audio-a") return { ok: true };
    const codes = { "project-audio-full": "sample_buffer_capacity", "project-audio-locked": "asset_unreadable" };
    const code = codes[assetId as keyof typeof codes] ?? "not_found";
    return { ok: false, error: { code, message: "" } };
  });
  const register = (isOmittable: boolean) =>
    registerProjectAudioAssets({ store, registerSampleAsset, isOmittable: () => isOmittable });
  const leftOut = { omittedAssetIds: ["locked", "away"], overCapacityAssetIds: ["full"] };
  expect(await register(true)).toEqual({ ok: true, ...leftOut });
  const bufferIds = registerSampleAsset.mock.calls.map(([{ bufferId }]) => bufferId);
  expect(bufferIds).toEqual([200_001, 200_002, 200_003, 200_004]);
  const reason = `Failed to register project audio asset "away" with the native host.`;
  // Only "away" depends on `isOmittable`: a full host and an unreadable file are reported as left
  // out either way. The later `omittedAssetIds` replaces the one spread from `leftOut`.
  expect(await register(false)).toEqual({ ok: false, reason, ...leftOut, omittedAssetIds: ["locked"] });
  // The first run made calls 0 to 3, so the second run's begin at 4. The same recordings must get
  // the same buffer ids again.
  expect(registerSampleAsset.mock.calls.slice(4, 8).map(([{ bufferId }]) => bufferId)).toEqual(bufferIds);
  // Whether the song can do without it is asked after the file has arrived.
  const answers = [{ ok: false }, { ok: true }] as const;
  // The first request for "away" fails and the second succeeds. As nothing may be omitted here, an
  // `ok` result shows that it was asked for again.
  let asked = 0;
  const arriving: RegisterSampleAsset = async ({ assetId }) =>
    assetId === "project-audio-away" ? answers[asked++]! : { ok: true };
  const arrived = await registerProjectAudioAssets({
    store,
    registerSampleAsset: arriving,
    isOmittable: () => false,
  });
  expect(arrived).toEqual({ ok: true, omittedAssetIds: [], overCapacityAssetIds: [] });
});

it("registers what synthesizers play, once for all who ask", async () => {
  const pluck = curatedSynthSampleSource("synth_oneshot_pluck_c4");
  const playing = (sampleRef: SynthSampleReference) => ({
    ...DEFAULT_SYNTH_PATCH.oscA,
    enabled: true,
    source: { ...pluck, sampleRef },
  });
  const patchOf = (one: SynthSampleReference, other: SynthSampleReference) => ({
    ...DEFAULT_SYNTH_PATCH,
    oscA: playing(one),
    oscB: playing(other),
  });
  const registerSampleAsset = vi.fn<RegisterSampleAsset>(async () => ({ ok: true }));
  const context = { projectId: "song", resolveSamplePath: async () => "/cache/Pluck.flac", registerSampleAsset };
  const registry = new SynthSampleBufferRegistry();

  const plucks = patchOf(pluck.sampleRef, pluck.sampleRef);
  // Two patches with two oscillators each make four requests for one sample at the same time, and
  // the host must see a single registration.
  const missing = await Promise.all([plucks, plucks].map((patch) => registry.preloadPatchSamples(patch, context)));
  expect(missing).toEqual([[], []]);
  expect(registerSampleAsset).toHaveBeenCalledOnce();

  const own = { kind: "projectAsset", asset: assetOf("own") } as const;
  const embedded = { kind: "embedded", contentHash: "abc", byteLength: 9, mediaType: "audio/wav" } as const;
  // The embedded sound comes back as missing, named by kind, hash and length, while the project's
  // own sound beside it is still registered.
  expect(await registry.preloadPatchSamples(patchOf(own, embedded), context)).toEqual(["embedded:abc:9"]);
  const bufferId = registry.getBufferIdForReference(own);
  expect(registerSampleAsset).toHaveBeenLastCalledWith(
    expect.objectContaining({ assetId: "project-audio-own", bufferId }),
  );

  registry.clear();
  expect(registry.getBufferIdForReference(own)).toBeUndefined();
  // Clearing forgets that the sound is registered, yet registering it again must give it the same
  // buffer id as before.
  expect(await registry.ensureReferenceRegistered(own, context)).toBe(bufferId);
  expect(() => curatedSynthSampleSource("nothing")).toThrow("Unknown curated synth sample: nothing");
});

it("writes a built-in sample to the host's disk the first time that it is played", async () => {
  vi.stubGlobal("caches", { open: async () => ({ match: async () => new Response("sound") }) });
  const source = getSynthCuratedSource("kick-transient")!;
  const relativeSamplePath = `synth-curated/${source.asset.contentHash}/Kick-1.wav`;
  const files = new Map<string, Uint8Array>();
  // Acts as the host's disk: a request without bytes only asks whether the file is there, and one
  // with bytes writes it first.
  const materialize = vi.fn<Parameters<typeof materializeCuratedSynthSample>[1]>(
    async ({ relativeSamplePath, bytes }) => {
      if (bytes) files.set(relativeSamplePath, bytes);
      if (files.has(relativeSamplePath)) return { ok: true, data: { absolutePath: `/cache/${relativeSamplePath}` } };
      return { ok: false, error: { code: "runtime_error", message: "miss", recoverable: false, binaryPath: "" } };
    },
  );
  // The counts add up over both rounds: the first takes a miss and a write, making 2, and the
  // second finds the file with one more call, making 3.
  for (const calls of [2, 3]) {
    expect(await materializeCuratedSynthSample(source, materialize)).toBe(`/cache/${relativeSamplePath}`);
    expect(materialize).toHaveBeenCalledTimes(calls);
  }
});
