import { listDrumPads } from "@corvane/page/project/read";
import type { ProjectAssetReference, TrackInstrumentSource, TrackSamplerSample } from "@corvane/sound-catalog";
import type { InstrumentSampleEntry } from "../../library/index.ts";
import { projectSampleShape, type SampleShape } from "./sampleShape.ts";

/** A sound file that an instrument plays. */
export interface SampleFile {
  /** Names it inside of its instrument. */
  readonly key: string;
  readonly url: string;
  readonly shape: SampleShape;
  /** The user's own sound. The host reads it from the project, and the page never does. */
  readonly asset?: ProjectAssetReference;
}

/** One sample of an instrument, and what it sounds from. */
export interface SampleZone {
  readonly sample: InstrumentSampleEntry;
  /** One, or the left and the right half of a sample in stereo that was split. */
  readonly files: readonly SampleFile[];
}

export function playedUrls({ channelLayout, url, leftUrl, rightUrl }: InstrumentSampleEntry): readonly string[] {
  if (channelLayout === "stereoSplit" && leftUrl && rightUrl) return [leftUrl, rightUrl];
  const single = url || leftUrl || rightUrl;
  return single ? [single] : [];
}

/** Samples of the same file share it. The shapes are by address. */
export function buildSampleZones(
  samples: readonly InstrumentSampleEntry[],
  shapes: ReadonlyMap<string, SampleShape>,
): readonly SampleZone[] {
  const files = new Map<string, SampleFile>();
  return samples.flatMap((sample, index) => {
    const urls = playedUrls(sample);
    const names = urls.length > 1 ? ["L", "R"] : ["main"];
    const own = urls.map((url, side) => {
      const file = files.get(url) ?? { key: `sample-${index}:${names[side]}`, url, shape: shapes.get(url)! };
      files.set(url, file);
      return file;
    });
    return own.length > 0 ? { sample, files: own } : [];
  });
}

/** What the user has put on single keys of a kit. */
export const drumPadZones = (source: TrackInstrumentSource): readonly SampleZone[] =>
  listDrumPads(source).map(({ midiNote, asset }) =>
    userSampleZone(asset, `pad:${asset.assetId}:${asset.contentHash}:main`, { midiNote }),
  );

/** One sound of the user's, over the whole keyboard. */
export const projectSampleZone = ({ asset, rootMidiNote }: TrackSamplerSample): SampleZone =>
  userSampleZone(asset, "sample-0:main", { midiNote: rootMidiNote, keyLow: 0, keyHigh: 127 });

function userSampleZone(
  asset: ProjectAssetReference,
  key: string,
  keys: Pick<InstrumentSampleEntry, "midiNote" | "keyLow" | "keyHigh">,
): SampleZone {
  const url = `project-asset:${asset.assetId}:${asset.contentHash}`;
  return { sample: { url, ...keys }, files: [{ key, url, asset, shape: projectSampleShape(asset) }] };
}
