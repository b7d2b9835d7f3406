import type { ProjectMetadataRecord } from "@corvane/project-ops";

/** One of the user's projects as the studio lists it: its record, as far as it has been fetched. */
export interface ListedProject extends Partial<ProjectMetadataRecord> {
  readonly id: string;
  readonly name: string;
  readonly arrangementTrackHeights?: Readonly<Record<string, number>>;
}

/** The part of the project list's slice that the application state keeps up to date. */
export interface ProjectListState {
  projects: readonly ListedProject[];
}
