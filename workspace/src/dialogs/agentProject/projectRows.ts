import { type AgentProject, formatRelativeTime, joinPhrases, sortProjectsByRecency } from "@corvane/chat/review";

type PickerRow =
  | { readonly kind: "project"; readonly id: string; readonly project: AgentProject; readonly isCurrent: boolean }
  | { readonly kind: "new-project"; readonly id: typeof NEW_PROJECT_ROW_ID };

export type ProjectRow = Extract<PickerRow, { kind: "project" }>;

export const NEW_PROJECT_ROW_ID = "new-project";

const MAX_ROWS_WITHOUT_SEARCH = 5;

/** The current project, then the others that were used last, then a new one. */
export function buildPickerRows(
  projects: readonly AgentProject[],
  openProjectId: string | null,
  searchText: string,
): readonly PickerRow[] {
  const query = searchText.trim().toLowerCase();
  const isCurrent = ({ id }: AgentProject) => id === openProjectId;
  const found = sortProjectsByRecency(projects).filter(({ name }) => name.toLowerCase().includes(query));
  const ordered = [...found.filter(isCurrent), ...found.filter((project) => !isCurrent(project))];
  const shown = query ? ordered : ordered.slice(0, MAX_ROWS_WITHOUT_SEARCH);
  return [
    ...shown.map(
      (project): PickerRow => ({
        kind: "project",
        id: project.id,
        project,
        isCurrent: isCurrent(project),
      }),
    ),
    { kind: "new-project", id: NEW_PROJECT_ROW_ID },
  ];
}

/** Never fails to find one: the first is the current project, if there is one. */
export const defaultRowId = (rows: readonly PickerRow[]): string => rows[0]!.id;

/** Up and down stop at the ends. What isn't a row counts as the first. */
export function moveSelection(rows: readonly PickerRow[], selectedId: string, step: -1 | 1): string {
  const from = Math.max(
    0,
    rows.findIndex(({ id }) => id === selectedId),
  );
  return rows[Math.min(rows.length - 1, Math.max(0, from + step))]!.id;
}

/** `"F min · 84 BPM · 4/4 · 3h"` */
export function describeProject(project: AgentProject, now: number): string {
  const { key, scale, tempo, timeSignature, openedAt, updatedAt, createdAt } = project;
  return joinPhrases([
    [settled(key), settled(scale).slice(0, 3).toLowerCase()].filter(Boolean).join(" "),
    typeof tempo === "number" && Number.isFinite(tempo) && tempo > 0 ? `${Math.round(tempo)} BPM` : null,
    settled(timeSignature),
    formatRelativeTime(openedAt || updatedAt || createdAt, now),
  ]);
}

/** "Any" says as little as nothing. */
function settled(text: string | null | undefined): string {
  const trimmed = text?.trim() ?? "";
  return trimmed.toLowerCase() === "any" ? "" : trimmed;
}
