/*
 * Decides whether an unknown message or payload has the shape of the engine's diagnostics. Small
 * checks are combined into larger ones, for lists, records and values that may be null or absent,
 * up to one check for the whole record. They are built once when the module loads, so a check has
 * to be declared above those that include it. The two exported guards only run the finished
 * result.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  EFFECT_KIND_NUMBERS,
  EFFECT_LAYOUT_KIND_COUNT,
  EFFECT_SPECTRUM_BINS,
  type SidecarDiagnostics,
  type SidecarEvent,
} from "@corvane/agent";
import {
  isFiniteNumber,
  isOneOf,
  isRecord,
  SYNTH_MOD_DESTINATION_IDS,
  SYNTH_MOD_SOURCE_IDS,
} from "@corvane/sound-catalog";

// Diagnostics come many times a second from another program. One wrong field, and the whole record is left alone: half
// of a state is worse than the one before it.

export function isSidecarDiagnosticsEvent(message: unknown): message is SidecarEvent<"diagnostics"> {
  // The envelope is tested first, so the long check of the payload runs only for diagnostics
  // events.
  return (
    isRecord(message) &&
    message.type === "event" &&
    message.event === "diagnostics" &&
    isSidecarDiagnosticsPayload(message.payload)
  );
}

export function isSidecarDiagnosticsPayload(value: unknown): value is SidecarDiagnostics {
  return isDiagnostics(value);
}

/**
 * Returns a plain boolean, so the compiler does not compare these checks with SidecarDiagnostics.
 * A field that is added to the type or changes there has to be changed here by hand.
 */
type Check = (value: unknown) => boolean;

const finite: Check = isFiniteNumber;
const flag: Check = (value) => typeof value === "boolean";
const text: Check = (value) => typeof value === "string";
const exactly =
  (expected: unknown): Check =>
  (value) =>
    value === expected;
/**
 * Allows null but not a missing field, unless the inner check does.
 */
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value);
/**
 * Allows a missing field but not null. That is why an estimatedOutputLatencyMs of null fails the
 * whole record, while leaving it out is fine. Fields that may be either are wrapped in both.
 */
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value);

/**
 * Without a length rule an empty list passes. The length is tested before the entries.
 */
function listOf(check: Check, hasLength: (length: number) => boolean = () => true): Check {
  return (value) => Array.isArray(value) && hasLength(value.length) && value.every((entry) => check(entry));
}

/**
 * Looks only at the names it was given: unknown fields are ignored, so a host may send more than
 * is listed here. A missing field reaches its check as undefined and fails unless that check is
 * optional.
 */
function recordOf(checks: Readonly<Record<string, Check>>): Check {
  const fields = Object.entries(checks);
  return (value) => isRecord(value) && fields.every(([name, check]) => check(value[name]));
}

/**
 * Gives many fields the same check, to be spread into the argument of recordOf. If a name is
 * repeated there, the later entry wins.
 */
const each = (names: readonly string[], check: Check): Record<string, Check> =>
  Object.fromEntries(names.map((name) => [name, check]));

const isError = recordOf({ code: text, message: text, recoverable: flag });

/**
 * Both ends of the supported range must equal this side's version, so a host that supports a wider
 * range is turned down even if it accepted the right one. Only the accepted version may be null.
 */
const isNegotiation = recordOf({
  requestedVersion: finite,
  acceptedVersion: orNull(exactly(AUDIO_ENGINE_ABI_VERSION)),
  minimumSupportedVersion: exactly(AUDIO_ENGINE_ABI_VERSION),
  maximumSupportedVersion: exactly(AUDIO_ENGINE_ABI_VERSION),
  backendMode: exactly("native"),
  error: orNull(isError),
});

/**
 * A minimum and not an exact count: a host that knows further effect kinds still passes, one that
 * lacks a kind does not.
 */
const coversAllKinds = (length: number) => length >= EFFECT_LAYOUT_KIND_COUNT;
const isEffectLayout = recordOf({
  sampleRate: finite,
  stateSizes: listOf(finite, coversAllKinds),
  delayFrames: listOf(finite, coversAllKinds),
});

/**
 * Here the length is exact, 127 values where 128 are due are refused.
 */
const isSpectrum = listOf(finite, (length) => length === EFFECT_SPECTRUM_BINS);
const EFFECT_KIND_COUNT = Object.keys(EFFECT_KIND_NUMBERS).length;

/**
 * The levels and counts are required, the meters, spectra and timings are not. In effectSpectrumDb
 * the list itself may be absent, but if present it needs one entry for each effect kind, with null
 * for a kind without a spectrum.
 */
const isTrack = recordOf({
  ...each(["trackId", "peak", "rms", "enabledEffectCount", "effectiveRenderCost"], finite),
  active: flag,
  ...each(["gainReductionDb", "compressorInputDb", "limiterInputDb", "limiterGainReductionDb"], optional(finite)),
  effectSpectrumDb: optional(listOf(orNull(isSpectrum), (length) => length === EFFECT_KIND_COUNT)),
  ...each(["spectrumDb", "filterSpectrumDb", "eqSpectrumDb", "distortionSpectrumDb"], optional(listOf(finite))),
  ...each(["renderMs", "voiceRenderMs", "effectRenderMs", "spectrumRenderMs"], optional(finite)),
  effectSlotRenderMs: optional(listOf(finite)),
});

/**
 * A stage outside these six names fails the envelope, and with it the whole record.
 */
const isEnvelope = recordOf({
  stage: (value) => isOneOf(["idle", "delay", "attack", "decay", "sustain", "release"], value),
  progress: finite,
  level: finite,
});

/**
 * Nothing in here is optional: the modulation is either complete or left out altogether.
 */
const isSynthModulation = recordOf({
  trackId: finite,
  voiceId: finite,
  filterEnabled: flag,
  sources: recordOf(each(SYNTH_MOD_SOURCE_IDS, finite)),
  lfoPhases: listOf(finite, (length) => length === 2),
  envelopes: recordOf(each(["amp", "env2", "env3"], isEnvelope)),
  destinations: recordOf(
    each(
      [
        ...["filterCutoffHz", "filterQ", "oscAPitchCents", "oscBPitchCents", "oscALevel", "oscBLevel"],
        ...["subLevel", "noiseLevel", "ampLevel", "pan", "oscAWaveformPosition", "oscBWaveformPosition"],
      ],
      finite,
    ),
  ),
  targetAmounts: recordOf(each(SYNTH_MOD_DESTINATION_IDS, finite)),
});

/**
 * The fields down to negotiation must be in every record, the rest may be missing. A new field
 * that some hosts don't send belongs among the optional ones, or all of their records would be
 * refused.
 */
const isDiagnostics = recordOf({
  ...each(["engineReady", "deviceOpen", "calibrationActive", "playing"], flag),
  ...each(["sampleRate", "bufferFrames", "channels", "processCount"], finite),
  ...each(["peakOutput", "rmsOutput", "underrunCount"], finite),
  deviceName: orNull(text),
  lastError: orNull(isError),
  negotiation: isNegotiation,

  configured: optional(flag),
  deviceId: optional(orNull(text)),
  ...each(["requestedSampleRate", "engineSampleRate"], optional(orNull(finite))),
  ...each(
    [
      ...["estimatedOutputLatencyMs", "callbackLockMissCount", "inputDroppedFrames", "diagnosticsFocusTrackId"],
      ...["voiceRenderMs", "effectRenderMs", "spectrumRenderMs", "busRenderMs", "commandDrainMs"],
      ...["mixSegmentCount", "peakMixSegmentCount"],
      ...["planInstallCount", "planInstallLastMs", "planInstallPeakMs", "retireDeferralCount"],
      ...["commandBacklogOverflowCount", "fencedPlayDeferrals", "mailboxSupersedes", "playIntentsDropped"],
      ...["lastCommandBatchSequence", "acceptedCommandTotal", "droppedCommandTotal", "lateScheduledCommandCount"],
      ...["rejectedNoteOnCount", "stolenVoiceCount", "failedNoteOnCommandCount"],
      ...["pendingScheduledCommandCount", "queuedScheduledCommandCount", "maxScheduledCommandCount"],
      ...["playbackPlanPreparedEpochSerial", "playbackPlanPreparedGeneration"],
      ...["playbackPlanAppliedEpochSerial", "playbackPlanAppliedGeneration"],
    ],
    optional(finite),
  ),
  playbackPlanLastReplace: optional(
    orNull(recordOf(each(["continued", "retriggered", "released", "started"], finite))),
  ),
  renderCostTopTracks: optional(
    listOf(recordOf(each(["trackId", "renderMs", "voiceRenderMs", "effectRenderMs", "spectrumRenderMs"], finite))),
  ),
  renderCostTopEffects: optional(
    listOf(recordOf({ ...each(["trackId", "slot", "renderMs"], finite), kind: orNull(text) })),
  ),
  scheduledCommandGroups: optional(listOf(recordOf({ scheduleGroupId: text, pendingCount: finite }))),
  tracks: optional(listOf(isTrack)),
  synthModulation: optional(isSynthModulation),
  effectLayout: optional(isEffectLayout),
});
