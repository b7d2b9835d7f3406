import { PLAYBACK_PLAN_MAX_DURATION_BEATS, planMeterChangeOps } from "@corvane/agent";
import { EMPTY_RAVOSCRIPT, normalizeRavoScript } from "@corvane/midi-shared";
import {
  buildClearSpanOps,
  type ClipRecord,
  createAudioClipState,
  DEFAULT_INSTRUMENT,
  type DeviceIdentity,
  firstAvailableDisplayName,
  type ProjectMetadataRecord,
  type ProjectOperation,
  playedInstrument,
  retimeAudioClipToTempo,
  type TrackKind,
  type TrackRecord,
} from "@corvane/project-ops";
import { pickTrackColorIndex } from "../../../theme/trackColors.ts";
import type { IntentPatch } from "../../core/changeIntent.ts";
import { FIRST_VERSION, previewClipPatchFromOps } from "../../core/commands/previewClipPatch.ts";
import type { InstrumentAssignment } from "../../read/parameters/instrumentChange.ts";
import { finiteBeat } from "../clips/clipEditContext.ts";
import { planTrackCreation } from "../tracks/planTrackCreation.ts";
import { applyClipOpsToList } from "./applyClipOpsToList.ts";
import type { ImportBasis } from "./importBasis.ts";
import {
  type ImportContent,
  importedClipLengthBeats,
  importedContentName,
  importedScript,
  toClipAssetReference,
} from "./importedContent.ts";
import { type ImportTiming, projectTimeSignature, resolveImportTiming } from "./importTiming.ts";

export interface NewTrackSpec {
  readonly trackKind: TrackKind;
  readonly name: string;
  readonly device?: InstrumentAssignment;
}

export interface DisplacedClips {
  readonly replaced: readonly string[];
  readonly cut: readonly string[];
}

/**
 * Works out the operations of one import, step by step: each step sees what the steps before it will have done. An
 * import that is planned anew begins with a new builder.
 */
export class ImportOpsBuilder {
  /** What the imported clips are measured in. */
  readonly context: ImportTiming;
  readonly ops: ProjectOperation[] = [];
  /** The tracks and clips that the import fills, in its order. */
  readonly trackIds: string[] = [];
  readonly clipIds: string[] = [];
  /** The first clip that was placed. */
  primary: { readonly trackId: string; readonly clipId: string } | null = null;

  private readonly basis: ImportBasis;
  /** Every name and colour that is taken. */
  private trackNames: readonly string[];
  private readonly colorIndices: number[];
  private readonly trackKinds: Map<string, TrackKind>;
  private readonly tracks: Record<string, Partial<TrackRecord>> = {};
  private metadata: Partial<ProjectMetadataRecord> | undefined;
  /** What happens to clips, but for their texts in another meter: until the project has that, they would look wrong. */
  private readonly shownClipOps: ProjectOperation[] = [];
  private destinationClips: readonly ClipRecord[];
  private readonly lanes = new Map<string, readonly ClipRecord[]>();
  private readonly cutClipIds = new Set<string>();

  /** With a timing, the project takes it over. */
  constructor(basis: ImportBasis, timing?: ImportTiming | null) {
    this.basis = basis;
    this.context = resolveImportTiming(basis, timing);
    const tracks = basis.trackOrder.flatMap((id) => basis.tracks.get(id) ?? []);
    this.trackNames = tracks.map(({ name }) => name);
    this.colorIndices = tracks.map(({ colorIndex = 0 }) => colorIndex);
    this.trackKinds = new Map(tracks.map(({ id, trackKind = "midi" }) => [id, trackKind]));
    this.destinationClips = Array.from(basis.clips.values()).filter(({ trackId }) => this.trackKinds.has(trackId));
    if (timing) this.retime(timing);
  }

  /** As the import finds it. */
  get trackOrder(): readonly string[] {
    return this.basis.trackOrder;
  }

  /** What is shown until the store has the import. */
  get intent(): IntentPatch {
    const clips = previewClipPatchFromOps(this.shownClipOps);
    return { tracks: this.tracks, clips, ...(this.metadata && { metadata: this.metadata }) };
  }

  /** The names of the clips that have to go for the imported ones, and of those of which a part has to go. */
  get displaced(): DisplacedClips {
    const deletedIds = new Set(this.ops.flatMap((op) => (op.type === "clip.delete" ? op.clipId : [])));
    const namesOf = (ids: ReadonlySet<string>) => [...ids].flatMap((id) => this.basis.clips.get(id)?.name ?? []);
    return { replaced: namesOf(deletedIds), cut: namesOf(this.cutClipIds.difference(deletedIds)) };
  }

  /** One after the other, below the given track. */
  addTracks(specs: readonly NewTrackSpec[], insertAfterTrackId?: string | null): { trackId: string; name: string }[] {
    const place = this.basis.trackOrder.indexOf(insertAfterTrackId ?? "");
    return specs.map(({ trackKind, name: wanted, device }, index) => {
      const name = firstAvailableDisplayName(wanted, this.trackNames);
      const colorIndex = pickTrackColorIndex(this.colorIndices.length, this.colorIndices);
      const orderIndex = place < 0 ? undefined : place + 1 + index;
      const { operation, track } = planTrackCreation(this.basis.projectId, {
        name,
        trackKind,
        colorIndex,
        orderIndex,
        device,
      });
      const trackId = track.id;
      this.ops.push(operation);
      this.tracks[trackId] = track;
      this.trackNames = [...this.trackNames, name];
      this.colorIndices.push(colorIndex);
      this.trackKinds.set(trackId, trackKind);
      this.lanes.set(trackId, []);
      this.touchTrack(trackId);
      return { trackId, name };
    });
  }

  clearTrack(trackId: string): void {
    this.pushClipOps(
      trackId,
      this.lane(trackId).map(({ id }) => ({ type: "clip.delete", clipId: id })),
    );
  }

  existingTrackName(trackId: string): string {
    const track = this.basis.tracks.get(trackId);
    if (!track) throw new Error(`Track not found: ${trackId}`);
    return this.tracks[trackId]?.name ?? track.name;
  }

  /** Answers the name that the track gets: no two have the same. */
  renameTrack(trackId: string, wanted: string): string {
    const current = this.existingTrackName(trackId);
    const others = this.trackNames.filter((name) => name !== current);
    const name = firstAvailableDisplayName(wanted, others);
    if (name !== current) {
      this.ops.push({ type: "track.update", trackId, updates: { name } });
      this.tracks[trackId] = { ...this.tracks[trackId], name };
      this.trackNames = [...others, name];
    }
    this.touchTrack(trackId);
    return name;
  }

  /** What plays the track once the import is done. */
  soundOf(trackId: string): DeviceIdentity {
    return playedInstrument({ ...this.basis.tracks.get(trackId), ...this.tracks[trackId] } as TrackRecord);
  }

  /** Puts a clip there, and makes room for it. */
  place(trackId: string, beat: number, content: ImportContent): { clipId: string; name: string } {
    const trackKind = this.trackKinds.get(trackId);
    if (!trackKind) throw new Error(`Track not found: ${trackId}`);
    if (trackKind !== content.kind) throw new Error(`Cannot place ${content.kind} on a ${trackKind} track`);

    if (content.kind === "midi" && content.device) this.giveFirstSound(trackId, content.device);
    const clip = this.buildClip(trackId, beat, content);
    const { id: clipId, name } = clip;
    const { tempo, timeSignature } = this.context;
    const roomOps = buildClearSpanOps(this.lane(trackId), clip, {
      tempo,
      normalize: (text) => normalizeRavoScript(text, timeSignature),
      createClipId: () => crypto.randomUUID(),
      reservedNames: [name],
    });
    const { version, asset, audioState, ...fields } = clip;
    const created = { ...fields, ...(asset && { asset }), ...(audioState && { audioState }) };
    for (const op of roomOps) if (op.type === "clip.update") this.cutClipIds.add(op.clipId);
    this.pushClipOps(trackId, [...roomOps, { type: "clip.create", clip: created }]);
    this.touchTrack(trackId);
    this.clipIds.push(clipId);
    this.primary ??= { trackId, clipId };
    return { clipId, name };
  }

  /** Takes over another meter and tempo, with everything that is in the project already. */
  private retime({ tempo, timeSignature }: ImportTiming): void {
    const { projectId, metadata } = this.basis;
    if (projectTimeSignature(this.basis) !== timeSignature) {
      const project = { name: "", revision: 0, ...metadata, id: projectId };
      const clips = this.destinationClips;
      const meterOps = planMeterChangeOps({ projectId, revision: 0, project, tracks: [], clips }, timeSignature);
      this.ops.push(...meterOps);
      this.destinationClips = applyClipOpsToList(clips, meterOps);
    }
    if ((metadata?.tempo ?? 120) !== tempo) {
      this.ops.push({ type: "project.update", updates: { tempo } });
      this.metadata = { tempo };
      this.destinationClips = this.destinationClips.map((clip) => retimeAudioClipToTempo(clip, tempo));
    }
  }

  private buildClip(trackId: string, beat: number, content: ImportContent): ClipRecord {
    const lengthBeats = importedClipLengthBeats(content, this.context);
    if (lengthBeats > PLAYBACK_PLAN_MAX_DURATION_BEATS) {
      // The engine would refuse the whole song. Mostly it is a damaged file, whose last note comes after days.
      throw new Error(`“${importedContentName(content)}” is too long to be played, so nothing was imported.`);
    }
    const clip = {
      id: crypto.randomUUID(),
      trackId,
      version: FIRST_VERSION,
      startBeat: finiteBeat(beat),
      lengthBeats,
      contentOffsetBeats: 0,
    };
    const takenNames = this.lane(trackId).map(({ name }) => name);
    const name = firstAvailableDisplayName(importedContentName(content), takenNames);
    if (content.kind === "midi") {
      return { ...clip, name, ravoscript: importedScript(content, this.context) };
    }
    const asset = toClipAssetReference(content.asset);
    return { ...clip, name, ravoscript: EMPTY_RAVOSCRIPT, asset, audioState: createAudioClipState(asset) };
  }

  /** To a track on which nobody has played or chosen anything. */
  private giveFirstSound(trackId: string, device: InstrumentAssignment): void {
    const track = this.basis.tracks.get(trackId);
    const hadClips = this.destinationClips.some((clip) => clip.trackId === trackId);
    if (!track || hadClips || this.lane(trackId).length > 0 || !playsDefault(track)) return;
    this.ops.push({ type: "track.update", trackId, updates: device });
    this.tracks[trackId] = { ...this.tracks[trackId], ...device };
  }

  private pushClipOps(trackId: string, operations: readonly ProjectOperation[]): void {
    this.ops.push(...operations);
    this.shownClipOps.push(...operations);
    this.lanes.set(trackId, applyClipOpsToList(this.lane(trackId), operations));
  }

  /** The track's clips as they are by now. */
  private lane(trackId: string): readonly ClipRecord[] {
    return this.lanes.get(trackId) ?? this.destinationClips.filter((clip) => clip.trackId === trackId);
  }

  private touchTrack(trackId: string): void {
    if (!this.trackIds.includes(trackId)) this.trackIds.push(trackId);
  }
}

const playsDefault = (track: TrackRecord): boolean =>
  playedInstrument(track).presetId === DEFAULT_INSTRUMENT.presetId &&
  Object.keys(track.instrumentSource ?? {}).length === 0;
