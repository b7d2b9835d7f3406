/*
 * Connects the page's requests to the shared audio service. Registration sweeps stale files, hands
 * the service module its app and event sink, and then registers two edges under the same rules,
 * one for event subscriptions and one for everything else. Plans, envelopes, registrations and
 * request ids arrive untyped and are checked before the service or the sample functions get them.
 * Two pieces of state tie requests to pages: the analysis leases, kept by page id, and the player,
 * which is the page that sent the latest valid plan. When a page is gone, its leases are closed
 * and its plan is silenced.
 */
import {
  type AudioAnalysisCacheEntry,
  audioSidecarEdge,
  audioSidecarSubscriptionEdge,
  isSampleAssetRegistration,
  type PlaybackPlanEnvelope,
  parseAudioIoPreferencePatch,
  registerWrappedEdge,
  type SidecarReply,
  toAudioSidecarIpcError,
  validateAudioEngineCommandBatch,
  validateAudioEngineConfig,
} from "@corvane/agent";
import type { Desktop, DesktopPage, PageRequest } from "@corvane/desktop";
import { isRecord } from "@corvane/sound-catalog";
import { getUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { AudioAnalysisLeaseTracker } from "./audioAnalysisLeases.ts";
import { resolveAudioHostPathForApp } from "./audioHostProgram.ts";
import { changeAudioIoPreferences, getAudioIoPreferences } from "./audioIoStore.ts";
import {
  forgetInstrumentSampleCacheFiles,
  materializeInstrumentSampleCacheFile,
  resolveMaterializedInstrumentSamplePath,
} from "./instrumentSampleCache.ts";
import { LOG_TAG } from "./logTag.ts";
import {
  validateProductAnalyzeOfflinePayload,
  validateProductRenderOfflinePayload,
} from "./offline/productRequests.ts";
import { registerPageSample, registerProjectSample, resolveProjectSound } from "./pageSamples.ts";
import { PageSubscriptions } from "./pageSubscriptions.ts";
import {
  beforeAudioHostEnds,
  existingAudioSidecarService,
  getAudioSidecarService as service,
  setAudioSidecarSurroundings,
} from "./sharedService.ts";
import {
  analysisRequestIdOf,
  envelopeOf,
  instrumentSampleFileOf,
  instrumentSamplePathsOf,
  openDeviceRequestOf,
  playbackPlanOf,
  projectAssetRequestOf,
  projectSampleRegistrationOf,
  recordOf,
  unregisteredAssetIdOf,
} from "./sidecarArguments.ts";
import { sweepStaleOfflineRenders, sweepStalePlanInputs } from "./sweepStaleFiles.ts";

/** What analyses have found, on disk. */
interface AudioAnalysisCache {
  /**
   * Null is also what the page gets when there is no cache at all, so it can't tell that from an
   * entry that isn't there.
   */
  read(userDataPath: string, key: unknown): AudioAnalysisCacheEntry | null;
  /** Fails for a key or an entry that can't be one. */
  write(userDataPath: string, key: unknown, entry: unknown): void;
}

interface AudioSidecarChannelsOptions {
  desktop: Pick<Desktop, "app" | "requests">;
  assertTrustedSender: (request: PageRequest) => void;
  /** Without one, every analysis is made anew. */
  analysisCache?: AudioAnalysisCache;
}

/** The page's ways to the audio host. Whatever it sends is checked here, and no file that it names is used unseen. */
export function registerAudioSidecarIpc(options: AudioSidecarChannelsOptions): void {
  const { desktop, assertTrustedSender, analysisCache } = options;
  const userDataPath = getUserDataDirectory();
  // The names that the sweeps look for would also match files of this run, so both sweeps come
  // before any handler is registered.
  sweepStaleOfflineRenders(userDataPath);
  sweepStalePlanInputs(userDataPath);
  const subscriptions = new PageSubscriptions();
  // Until this has run, service() throws. It only stores the two values; the service itself is
  // built by the first request that needs it.
  setAudioSidecarSurroundings({ app: desktop.app, onEvent: (event) => subscriptions.broadcast(event) });

  // The service is looked up at each release instead of being kept, because a shutdown drops the
  // instance.
  const leases = new AudioAnalysisLeaseTracker((assetId) => service().releaseSampleAsset(assetId));
  // Runs while the ending service is still the shared one, so the releases reach the host that
  // holds the samples. The shutdown waits for it for 2000 ms at most.
  beforeAudioHostEnds(() => leases.shutdown());
  // Holds its pages weakly, so having been watched doesn't keep a page in memory.
  const watched = new WeakSet<DesktopPage>();
  /** The page whose plan the host has. */
  let player: { page: DesktopPage; envelope: PlaybackPlanEnvelope } | null = null;

  /** A page that reloads, is closed or breaks down leaves nothing behind. */
  function watch(page: DesktopPage) {
    // One listener is enough for any number of leases and plans. It is never taken off, so it also
    // serves a page that goes on after a reload.
    if (watched.has(page)) return;
    watched.add(page);
    page.on("gone", () => {
      void leases.closeOwner(page.id);
      // If page A played and page B has sent a plan since, the end of A stops here and B goes on
      // playing.
      if (player?.page !== page) return;
      const { envelope } = player;
      // Forgotten before the call, so a page that is reloaded and then closed is silenced only
      // once for the same plan.
      player = null;
      // Doesn't build a service just to silence it. Without one the whole chain is skipped, the
      // catch included.
      existingAudioSidecarService()
        ?.silence(envelope)
        .catch((error) => console.warn(LOG_TAG, "what the page played couldn't be stopped:", error));
    });
  }

  /** For an analysis the sample goes when the lease does. */
  function registerSample(
    { sender }: PageRequest,
    leaseToken: unknown,
    ids: { assetId: string; bufferId: number },
    register: () => Promise<SidecarReply<"register_sample_asset">>,
  ) {
    // Only undefined means that there is no lease; any other value, null too, goes to the tracker.
    // A sample registered without a lease is unknown to the tracker, so no lease's end releases
    // it.
    return leaseToken === undefined ? register() : leases.register(sender!.id, leaseToken, ids, register);
  }

  const rules = {
    assertTrustedSender,
    // Makes a reply of every outcome: a failed check and a failed host request both reach the page
    // as ok: false with an error.
    async wrap(work: () => unknown) {
      try {
        // The await has to stay inside the try. Without it a rejected promise would be put into
        // data and get past the catch.
        return { ok: true, data: await work() };
      } catch (error) {
        return { ok: false, error: toAudioSidecarIpcError(error, resolveAudioHostPathForApp(desktop.app)) };
      }
    },
  };

  registerWrappedEdge(
    desktop.requests,
    audioSidecarSubscriptionEdge,
    {
      subscribeEvents({ sender }) {
        // Subscribing doesn't ask for the service. Events come once another request has had it
        // built.
        subscriptions.add(sender!);
        return { subscribed: true };
      },
      unsubscribeEvents({ sender }) {
        subscriptions.remove(sender!);
        return { subscribed: false };
      },
    },
    rules,
  );

  // The handlers call service() anew each time. After a shutdown the call builds another service,
  // or throws if the surroundings are gone too.
  registerWrappedEdge(
    desktop.requests,
    audioSidecarEdge,
    {
      ensureStarted: () => service().ensureStarted(),
      getVersion: () => service().getVersion(),
      getDiagnostics: () => service().getDiagnostics(),
      requestDiagnostics: () => service().requestDiagnostics(),

      openDevice: (_, device) => service().openDevice(openDeviceRequestOf(device)),
      listOutputDevices: () => service().listOutputDevices(),
      listInputDevices: () => service().listInputDevices(),
      getAudioIoPreferences,
      // The service is fetched inside the callback, so a change for which the store opens no
      // device doesn't ask for it.
      setAudioIoPreferences: (_, patch) =>
        changeAudioIoPreferences(parseAudioIoPreferencePatch(patch), (device) => service().openDevice(device)),
      // Anything that isn't a record counts as no options and isn't refused.
      startCalibration: (_, tone) => service().startCalibration(isRecord(tone) ? tone : {}),
      stopCalibration: () => service().stopCalibration(),

      configure: (_, config) => service().configure(validateAudioEngineConfig(config)),
      commandBatch: (_, batch) => service().commandBatch(validateAudioEngineCommandBatch(batch)),

      openAnalysisLease({ sender }) {
        // Watched before the lease is opened, so that no lease belongs to a page whose end goes
        // unheard.
        watch(sender!);
        return { leaseToken: leases.open(sender!.id) };
      },
      closeAnalysisLease: ({ sender }, leaseToken) => leases.close(sender!.id, leaseToken),

      registerSampleAsset(request, registration, leaseToken) {
        if (!isSampleAssetRegistration(registration)) {
          throw new Error("register_sample_asset requires a valid registration payload");
        }
        // The registration also serves as the ids for the lease. The registering itself is passed
        // as a function, so the tracker decides when it runs.
        return registerSample(request, leaseToken, registration, () => registerPageSample(registration));
      },
      registerProjectSampleAsset(request, payload) {
        const registration = projectSampleRegistrationOf(payload);
        // The lease must know the sample by the host's id, not the project's. A registration for
        // asset "a1" without a native id is leased, and later released, as "project-audio-a1".
        const { nativeAssetId: assetId, bufferId, analysisLeaseToken } = registration;
        return registerSample(request, analysisLeaseToken, { assetId, bufferId }, () =>
          registerProjectSample(registration, assetId),
        );
      },
      async resolveProjectAssetPath(_, payload) {
        // Only the path goes back to the page, whatever else the lookup has found.
        const { absolutePath } = await resolveProjectSound(projectAssetRequestOf(payload));
        return { absolutePath };
      },
      async materializeInstrumentSampleCache(_, payload) {
        const { relativeSamplePath, bytes } = instrumentSampleFileOf(payload);
        // With bytes the file is written, without them it is only looked up. An empty Uint8Array
        // is truthy and so counts as bytes.
        if (bytes) {
          const absolutePath = await materializeInstrumentSampleCacheFile(userDataPath, relativeSamplePath, bytes);
          return { absolutePath, materialized: true };
        }
        const absolutePath = resolveMaterializedInstrumentSamplePath(userDataPath, relativeSamplePath);
        // A miss is an error and not a null reply; a request for the same path with bytes fills
        // the cache.
        if (absolutePath === null) throw new Error(`Instrument sample cache miss: ${relativeSamplePath}`);
        return { absolutePath, materialized: false };
      },
      async forgetInstrumentSampleCache(_, paths) {
        return { forgotten: await forgetInstrumentSampleCacheFiles(userDataPath, instrumentSamplePathsOf(paths)) };
      },
      unregisterSampleAsset: (_, assetId) => service().unregisterSampleAsset(unregisteredAssetIdOf(assetId)),

      renderOffline(_, payload) {
        const request = recordOf(payload, "render_offline requires a request payload object");
        return service().renderOffline(validateProductRenderOfflinePayload(request));
      },
      analyzeOffline(_, requestId, payload) {
        // The page chooses the id itself, so it can cancel an analysis while it still waits for
        // the reply.
        const id = analysisRequestIdOf(requestId, "analyze_offline");
        const request = recordOf(payload, "analyze_offline requires a request payload object");
        return service().analyzeOffline(id, validateProductAnalyzeOfflinePayload(request));
      },
      cancelAnalyzeOffline: (_, requestId) =>
        service().cancelAnalyzeOffline(analysisRequestIdOf(requestId, "cancel_analyze_offline")),
      readAnalysisCache: (_, key) => analysisCache?.read(userDataPath, key) ?? null,
      writeAnalysisCache(_, payload) {
        const { key, entry } = recordOf(payload, "write_analysis_cache requires a payload object");
        // Reading without a cache is a plain miss, but writing fails, so that written: true is
        // never said of an entry that went nowhere.
        if (!analysisCache) throw new Error("Analyses are not kept");
        analysisCache.write(userDataPath, key, entry);
        return { written: true };
      },

      installPlaybackPlan: (request, plan, envelope) => sendPlan(request, "install", plan, envelope),
      replacePlaybackPlan: (request, plan, envelope) => sendPlan(request, "replace", plan, envelope),
      clearPlaybackPlan: (_, envelope) => service().clearPlaybackPlan(envelopeOf(envelope, "clear_playback_plan")),
    },
    rules,
  );

  function sendPlan({ sender }: PageRequest, action: "install" | "replace", plan: unknown, envelope: unknown) {
    const command = `${action}_playback_plan`;
    // Both checks come before the player changes, so a refused plan leaves the former player in
    // place. For "replace" the command in the messages is "replace_playback_plan".
    const valid = playbackPlanOf(plan, command);
    const place = envelopeOf(envelope, command);
    watch(sender!);
    // Set before the host has answered, so that a page which goes in the meantime is silenced as
    // well.
    player = { page: sender!, envelope: place };
    return service()[`${action}PlaybackPlan`](valid, place);
  }
}
