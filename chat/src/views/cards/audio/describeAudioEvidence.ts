/*
 * Turns measured evidence of a sound into plain sentences, grouped as measurements, estimates and
 * warnings. The kind of evidence decides which signals are told and in what order: a clip or file
 * has one, a track is followed along its effects to the fader, a mix goes from master to tracks to
 * buses. Small line builders share one number formatter, so a missing value reads the same
 * everywhere. Nothing is kept between calls.
 */
import {
  AUDIO_EVIDENCE_FREQUENCY_BANDS,
  type AudioEvidence,
  type AudioEvidenceResult,
  type AudioEvidenceTarget,
  type AudioEvidenceWarning,
  type Estimate,
  type LevelEvidence,
  type MixTrackEvidence,
  type SignalEvidenceWithOptionalEstimates,
  type TrackDeltaEvidence,
} from "@corvane/agent-contracts";

type Content = SignalEvidenceWithOptionalEstimates;

/** What the agent was told of a sound, in sentences that a person can compare with its reply. */
interface AudioEvidenceText {
  readonly target: string;
  readonly range: string;
  readonly cache: string;
  readonly evidenceTier: string;
  readonly measurements: readonly string[];
  readonly estimates: readonly string[];
  readonly warnings: readonly string[];
}

export function describeAudioEvidence(result: AudioEvidenceResult<Content>): AudioEvidenceText {
  const { target, resolvedRange: range, cache, warnings, evidence } = result;
  // Seconds are told for both forms of range; beats come in front only when the range carries
  // them. Beats 0 to 4 over two seconds give "Beats 0.00–4.00 · 0.00–2.00 s".
  const seconds = `${number(range.startSeconds)}–${number(range.endSeconds)} s`;
  return {
    target: targetText(target),
    range:
      "startBeat" in range
        ? `Beats ${number(range.startBeat)}–${number(range.endBeat)} · ${seconds}`
        : `File ${seconds}`,
    cache: cache.status,
    ...evidenceText(evidence),
    warnings: warnings.map(warningText),
  };
}

/**
 * Only null and undefined become "unavailable"; a measured 0 still prints as "0.00". Callers add
 * the unit themselves, so a gap reads "unavailable LUFS".
 */
const number = (value: number | null | undefined, decimals = 2): string => value?.toFixed(decimals) ?? "unavailable";

function targetText(target: AudioEvidenceTarget): string {
  if (target.kind === "clip") return `Clip ${target.trackName} / ${target.clipName}`;
  if (target.kind === "track") return `Track ${target.trackName}`;
  return target.kind === "attachment" ? `Attachment ${target.fileName}` : "Mix";
}

/**
 * Four decimals here, since a value just past its threshold could look equal to it with two:
 * 0.0012 against 0.001 would both read "0.00".
 */
function warningText({ code, message, measurement }: AudioEvidenceWarning): string {
  if (!measurement) return `${code}: ${message}`;
  const { value, unit, threshold } = measurement;
  return `${code}: ${message} (${number(value, 4)} ${unit}; threshold ${number(threshold, 4)})`;
}

/**
 * The switch has no default: each kind of evidence must return from its own case, so a new kind
 * needs a case here.
 */
function evidenceText(
  evidence: AudioEvidence<Content>,
): Pick<AudioEvidenceText, "evidenceTier" | "measurements" | "estimates"> {
  switch (evidence.kind) {
    case "clip":
    case "attachment":
      return {
        evidenceTier: `${evidence.kind === "clip" ? "Clip" : "File"}-content signal evidence summary`,
        measurements: contentLines("Content", evidence.content),
        estimates: estimateLines("Content", evidence.content),
      };
    case "track": {
      const { preFx, postFx, postFader, delta } = evidence;
      // The order follows the signal: three lines before the effects, three after them, then one
      // for the fader and one for the difference. Estimates exist for the two full signals only,
      // as the fader has just a level.
      return {
        evidenceTier: "Pre/post-FX evidence summary · level-only post-fader evidence summary",
        measurements: [
          ...contentLines("Pre-FX", preFx),
          ...contentLines("Post-FX", postFx),
          levelLine("Post-fader", postFader),
          deltaLine(delta),
        ],
        estimates: [...estimateLines("Pre-FX", preFx), ...estimateLines("Post-FX", postFx)],
      };
    }
    case "mix": {
      const { master, tracks, buses, truncated } = evidence;
      // The tier line says when the track bands were cut short, so that missing bands are not
      // taken for silence.
      const bands = truncated ? "truncated track bands" : "track bands and stereo";
      return {
        evidenceTier: `Final-master evidence summary · ${bands} · level-only fixed-return contributor summaries`,
        measurements: [
          ...contentLines("Master", master),
          ...tracks.map(mixTrackLine),
          ...buses.map(({ name, level }) => levelLine(name, level)),
        ],
        estimates: estimateLines("Master", master),
      };
    }
  }
}

function levelLine(prefix: string, level: LevelEvidence): string {
  const { samplePeak, truePeak, rms, crestFactor, integratedLoudness, activityRatio } = level;
  return `${prefix}: ${[
    `peak ${number(samplePeak.value)} dBFS`,
    `true peak ${number(truePeak.value)} dBTP`,
    `RMS ${number(rms.value)} dBFS`,
    `crest ${number(crestFactor.value)} dB`,
    `loudness ${number(integratedLoudness.value)} LUFS`,
    `activity ${number(activityRatio.value * 100, 1)}%`,
  ].join(", ")}`;
}

/**
 * One signal gives three lines with the same prefix: level, loudness, then faults and stereo. The
 * tests address lines by position, so adding one here shifts those after it.
 */
function contentLines(prefix: string, content: Content): string[] {
  const { level, momentaryMax, shortTermMax, loudnessRange, plr, clippedSamples, dcOffset, stereo } = content;
  const loudness = [
    `momentary max ${number(momentaryMax.value)} LUFS`,
    `short-term max ${number(shortTermMax.value)} LUFS`,
    `LRA ${number(loudnessRange.value)} LU`,
    `PLR ${number(plr.value)} LU`,
  ];
  const faults = [
    `${clippedSamples.value} clipped samples`,
    `DC L ${number(dcOffset.left, 4)} / R ${number(dcOffset.right, 4)}`,
    stereoText({
      balance: stereo.balance.value,
      correlation: stereo.correlation.value,
      width: stereo.width.value,
    }),
  ];
  return [levelLine(prefix, level), `${prefix}: ${loudness.join(", ")}`, `${prefix}: ${faults.join(", ")}`];
}

const stereoText = ({ balance, correlation, width }: MixTrackEvidence["stereo"]): string =>
  `stereo balance ${number(balance)} dB, correlation ${number(correlation)}, width ${number(width)}`;

/**
 * Bands are matched by position: the first number belongs to the first entry of
 * AUDIO_EVIDENCE_FREQUENCY_BANDS, and so on. A short or absent list gives "unavailable" for the
 * rest, so each track names the same bands.
 */
function mixTrackLine({ name, level, stereo, bands }: MixTrackEvidence): string {
  const bandTexts = AUDIO_EVIDENCE_FREQUENCY_BANDS.map(({ id }, index) => `${id} ${number(bands?.[index], 1)} dB`);
  return `${levelLine(`Track ${name}`, level)} · ${stereoText(stereo)} · bands ${bandTexts.join(", ")}`;
}

/**
 * Differences have relative units: dB instead of dBFS, LU instead of LUFS. An activity change of
 * -0.1 reads "-10.0 points", not percent, since it is a difference of two percentages. Only
 * clipped samples get an explicit plus: 4 reads "+4" and 0 reads "+0".
 */
function deltaLine({ level, clippedSamples }: TrackDeltaEvidence): string {
  return `FX delta: ${[
    `peak ${number(level.samplePeak.value)} dB`,
    `true peak ${number(level.truePeak.value)} dB`,
    `RMS ${number(level.rms.value)} dB`,
    `crest ${number(level.crestFactor.value)} dB`,
    `loudness ${number(level.integratedLoudness.value)} LU`,
    `activity ${number(level.activityRatio.value * 100, 1)} points`,
    `clipped samples ${clippedSamples.value >= 0 ? "+" : ""}${clippedSamples.value}`,
  ].join(", ")}`;
}

/**
 * Onset density is told each time. An absent attack, transient, tempo, key or pitch leaves a falsy
 * entry, which flatMap drops while it puts the prefix before the others.
 */
function estimateLines(prefix: string, content: Content): string[] {
  const { onsets, attack, transientToSustain, dominantPitch: pitch } = content;
  return [
    `onset density estimate: ${number(onsets.density.value)} events/s (${trustIn(onsets.density)})`,
    attack && `attack estimate: ${number(attack.value, 4)} s (${trustIn(attack)})`,
    transientToSustain &&
      `transient-to-sustain estimate: ${number(transientToSustain.value)} dB (${trustIn(transientToSustain)})`,
    tempoText(content.tempo),
    keyText(content.key),
    pitch &&
      `dominant-pitch estimate: ${number(pitch.frequency.value)} Hz (${trustIn(pitch.frequency)}; salience ${number(pitch.salience.value)} (${trustIn(pitch.salience)}))`,
  ].flatMap((line) => (line ? [`${prefix} ${line}`] : []));
}

/**
 * Each estimate is followed by how far it applies and how sure it is, so that it isn't read as a
 * measurement.
 */
const trustIn = ({ applicability, confidence }: Pick<Estimate<string>, "applicability" | "confidence">): string =>
  `${applicability}, confidence ${number(confidence)}`;

/**
 * No tempo at all gives no line, whereas a search that found none is told as "no clear tempo".
 * keyText makes the same distinction.
 */
function tempoText(tempo: Content["tempo"]): string | undefined {
  if (!tempo) return undefined;
  if (tempo.status === "no_clear_tempo") return "tempo estimate: no clear tempo";
  const { bpm, alternateBpm } = tempo;
  const other = alternateBpm === undefined ? "" : `; also plausible ${number(alternateBpm)} BPM`;
  return `tempo estimate: ${number(bpm.value)} BPM (confidence ${number(bpm.confidence)}${other})`;
}

function keyText(key: Content["key"]): string | undefined {
  if (!key) return undefined;
  if (key.status === "no_clear_key") return "key estimate: no clear key";
  return `key estimate: ${key.tonic} ${key.mode} (confidence ${number(key.confidence)})`;
}
