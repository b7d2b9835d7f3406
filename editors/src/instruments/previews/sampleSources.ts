/*
 * Names the sample that an oscillator plays, lists what it can play instead, and puts an imported
 * file into an oscillator. For display, the label is found first and then becomes part of the
 * options. For loading, the file becomes a sample source, the source goes into one oscillator of a
 * copied patch, and the whole patch is normalized. Only the hook depends on anything asynchronous,
 * so its label can change once the project has answered.
 */
import {
  descriptiveGeneratedSampleName,
  getSynthCuratedSource,
  normalizeSynthPatch,
  normalizeSynthSampleDisplayName,
  SYNTH_CURATED_SOURCE_CATALOG,
  SYNTH_SAMPLE_DISPLAY_NAME_MAX,
  type SynthOscillatorParams,
  type SynthOscillatorSampleSource,
  type SynthPatch,
  type SynthSampleReference,
  synthSampleReferenceKey,
} from "@corvane/sound-catalog";
import type { ImportedSample } from "../../media/index.ts";
import { useProjectAssetRecord } from "./useProjectAssetRecord.ts";

interface SampleChoice {
  readonly value: string;
  readonly label: string;
}

const FALLBACK_LABELS = {
  projectAsset: "Generated sample",
  embedded: "Embedded sample",
  unavailableLegacy: "Unavailable sample",
} as const;

/** What a sample is called: as it calls itself, or by the name that was found for it. */
export function sampleSourceLabel(reference: SynthSampleReference, resolvedName?: string): string {
  // A curated sample ignores any resolved name. An id that the catalog doesn't know is shown as it
  // is.
  if (reference.kind === "curated") return getSynthCuratedSource(reference.sourceId)?.label ?? reference.sourceId;
  const own = reference.kind === "projectAsset" ? reference.displayName : undefined;
  return (
    normalizeSynthSampleDisplayName(own) ??
    normalizeSynthSampleDisplayName(resolvedName) ??
    FALLBACK_LABELS[reference.kind]
  );
}

/** All that an oscillator can be given, with what it plays now. */
export function useSampleSourceChoices(source: Pick<SynthOscillatorSampleSource, "sampleRef"> | null): {
  readonly label: string;
  readonly options: readonly SampleChoice[];
} {
  const reference = source?.sampleRef;
  const asset = reference?.kind === "projectAsset" ? reference : undefined;
  const isNamed = normalizeSynthSampleDisplayName(asset?.displayName) !== undefined;
  // The hook has to run in every render, so null stands for "nothing to look up" when the
  // reference already has a usable name or isn't a project asset.
  const provenance = useProjectAssetRecord(isNamed ? null : asset?.asset.assetId)?.generatedProvenance;
  const prompt = provenance && "prompt" in provenance ? provenance.prompt : undefined;
  const label = reference ? sampleSourceLabel(reference, prompt && descriptiveGeneratedSampleName(prompt)) : "";
  return { label, options: sampleChoiceOptions(reference, label) };
}

export function sampleChoiceOptions(
  reference: SynthSampleReference | null | undefined,
  label: string,
): readonly SampleChoice[] {
  const curated = SYNTH_CURATED_SOURCE_CATALOG.map((source) => ({ value: source.id, label: source.label }));
  if (!reference || reference.kind === "curated") return curated;
  // The current value has to be among the options, so a sample from outside the catalog goes
  // first. If its key equals a catalog id, it is left out, and no value appears twice.
  const value = synthSampleReferenceKey(reference);
  return curated.some((option) => option.value === value) ? curated : [{ value, label }, ...curated];
}

type SampleFile = Pick<ImportedSample, "asset" | "name">;

export function projectAssetSampleSource({ asset, name }: SampleFile): SynthOscillatorSampleSource {
  // Blanks are collapsed before the cut, so that they don't use up the permitted length: "  Rim
  // shot " counts as the 8 characters of "Rim shot".
  const shortened = name.replace(/\s+/g, " ").trim().slice(0, SYNTH_SAMPLE_DISPLAY_NAME_MAX);
  const displayName = normalizeSynthSampleDisplayName(shortened);
  // A name that normalizes to nothing is left out entirely, and sampleSourceLabel then falls back
  // to a found name or a general one.
  return {
    mode: "sample",
    sampleRef: { kind: "projectAsset", asset: { ...asset }, ...(displayName && { displayName }) },
    rootMidiNote: 60,
    pitchTracking: true,
  };
}

/** Lets the oscillator be heard with the sample, and remember the waveform that it had. */
export function loadSampleIntoOscillator(patch: SynthPatch, key: "oscA" | "oscB", file: SampleFile): SynthPatch {
  const { source, level, lastSynthWaveformPosition } = patch[key];
  // A level of 0 becomes 0.5, while 0.2 stays 0.2. The waveform position is taken from the source
  // only if that is a synth; when one sample replaces another, the position remembered earlier is
  // carried on.
  const oscillator: SynthOscillatorParams = {
    ...patch[key],
    enabled: true,
    level: level > 0 ? level : 0.5,
    lastSynthWaveformPosition: source.mode === "synth" ? source.waveformPosition : lastSynthWaveformPosition,
    source: projectAssetSampleSource(file),
  };
  return normalizeSynthPatch({ ...patch, [key]: oscillator });
}

/**
 * Expects only the names that were left out. One name is quoted; three give "3 other files were
 * skipped".
 */
export function skippedSamplesMessage(names: readonly string[]): string | null {
  if (names.length === 0) return null;
  const skipped = names.length === 1 ? `“${names[0]}” was` : `${names.length} other files were`;
  return `An oscillator holds one sample, so ${skipped} skipped.`;
}

/** Another text when the oscillator plays something else. */
export const oscillatorSourceKey = ({ source }: Pick<SynthOscillatorParams, "source">): string =>
  source.mode === "synth" ? "synth" : `${source.sampleRef.kind}:${synthSampleReferenceKey(source.sampleRef)}`;
