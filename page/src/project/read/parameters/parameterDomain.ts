import type { ProjectOperation, TrackRecord } from "@corvane/project-ops";
import type { InstalledTrackEffects, TrackEffectsUpdate } from "@corvane/sound-catalog";
import type { InstrumentOfTrack } from "../../../appState/instrumentDisplayId.ts";
import type { ProjectEntities } from "../../../appState/projectView.ts";
import type { TrackMix } from "../selectors/trackRecords.ts";
import type { DeviceUpdates } from "./instrumentChange.ts";
import type { ParameterRuntime } from "./parameterRuntime.ts";

/** What of a track is moved, heard and written together, and how a change of it is said. */
interface ParameterDomains {
  readonly mixer: { readonly value: TrackMix; readonly updates: Partial<TrackMix> };
  readonly effect: { readonly value: InstalledTrackEffects; readonly updates: TrackEffectsUpdate };
  readonly device: { readonly value: InstrumentOfTrack; readonly updates: DeviceUpdates };
}

export type ParameterDomain = keyof ParameterDomains;
export type ParameterValue<Domain extends ParameterDomain> = ParameterDomains[Domain]["value"];
export type ParameterUpdates<Domain extends ParameterDomain> = ParameterDomains[Domain]["updates"];

export interface ParameterTarget<Domain extends ParameterDomain = ParameterDomain> {
  readonly domain: Domain;
  readonly trackId: string;
}

/** What an interaction has changed: from how the track was when it began to how it was left. */
export interface ParameterChange<Value> {
  readonly before: Value;
  readonly value: Value;
}

/** How to write a change, and what to show of it until it is stored. */
export interface ParameterPlan {
  readonly ops: readonly ProjectOperation[];
  readonly fields: Partial<TrackRecord>;
}

export interface ParameterDomainAdapter<Domain extends ParameterDomain> {
  /** As reports name it. */
  readonly label: string;
  /** As the project has it. */
  captureDurable(track: TrackRecord | undefined): ParameterValue<Domain>;
  mergePreview(older: ParameterUpdates<Domain>, newer: ParameterUpdates<Domain>): ParameterUpdates<Domain>;
  applyUpdates(value: ParameterValue<Domain>, updates: ParameterUpdates<Domain>): ParameterValue<Domain>;
  /**
   * Writes only what the interaction changed: what others have done to the track meanwhile, the agent among them, stays.
   */
  planCommit(
    track: TrackRecord,
    change: ParameterChange<ParameterValue<Domain>>,
    entities: ProjectEntities,
  ): ParameterPlan;
  /** Lets it be heard. */
  play(
    runtime: ParameterRuntime,
    trackId: string,
    value: ParameterValue<Domain>,
    generation?: number,
  ): void | Promise<void>;
}

export const NOTHING_TO_WRITE: ParameterPlan = { ops: [], fields: {} };
