/**
 * What became of a project's working snapshot: it followed from the log, it does now, or it stays as it is and the log
 * doesn't give it.
 */
type WorkingProjectionOutcome = "unchanged" | "rebuilt" | "kept-conflict" | "kept-ambiguous" | "kept-divergent";

export interface MigratedProjection {
  readonly outcome: WorkingProjectionOutcome;
  /** How many tracks and clips got back the ids that their creation had lacked. */
  readonly recoveredIds: number;
}

export interface V16MigrationReport {
  readonly projects: readonly (MigratedProjection & { readonly projectId: string })[];
  readonly upgradedReceipts: number;
}

export function summarizeV16MigrationReport({ projects, upgradedReceipts }: V16MigrationReport): string {
  const outcomes = Map.groupBy(projects, ({ outcome }) => outcome);
  const recoveredIds = projects.reduce((sum, project) => sum + project.recoveredIds, 0);
  return [
    `local project schema v16 migration: projects=${projects.length}`,
    ...Array.from(outcomes, ([outcome, { length }]) => `${outcome}=${length}`),
    `recoveredIds=${recoveredIds}`,
    `upgradedReceipts=${upgradedReceipts}`,
  ].join(" ");
}
