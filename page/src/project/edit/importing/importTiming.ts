import { normalizeTimeSignature } from "@corvane/midi-shared";
import type { ProjectMetadataRecord } from "@corvane/project-ops";
import { clampTempoBpm } from "../../../api/tempo.ts";

export interface ImportTiming {
  readonly tempo: number;
  readonly timeSignature: string;
}

interface TimedProject {
  readonly metadata: Pick<ProjectMetadataRecord, "tempo" | "timeSignature"> | null;
}

/** What imported music is measured in: the timing that comes with it, else the project's. */
export const resolveImportTiming = (project: TimedProject, timing?: ImportTiming | null): ImportTiming => ({
  tempo: clampTempoBpm(timing?.tempo ?? project.metadata?.tempo ?? 120),
  timeSignature: timing?.timeSignature ?? projectTimeSignature(project),
});

export const projectTimeSignature = ({ metadata }: TimedProject): string =>
  normalizeTimeSignature(metadata?.timeSignature);
