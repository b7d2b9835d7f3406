import { sessionMetadata, setSettingDraft, settingDraftOf } from "../adoption/projectMetadata.ts";
import type { HistoryOptions } from "../history/recordHistoryStep.ts";
import type { ProjectMutationOutcome } from "../mutations/mutationOutcome.ts";
import { sessionForProject } from "../projectSession.ts";
import { type ProjectSettings, queueProjectMetadataUpdate } from "./queueProjectMetadataUpdate.ts";

/** What is moved together: `"tempo"`, `"loop"`, `"master"`. */
type SettingGroup = string;

/** Shows and sounds the settings without writing them. False when the project isn't open. */
export function stageProjectSettingDraft(projectId: string, group: SettingGroup, fields: ProjectSettings): boolean {
  const session = sessionForProject(projectId);
  if (!session) return false;
  setSettingDraft(session, group, { ...settingDraftOf(session, group), ...fields });
  return true;
}

export function discardProjectSettingDraft(projectId: string, group: SettingGroup): void {
  const session = sessionForProject(projectId);
  if (session) setSettingDraft(session, group, null);
}

/** Writes what of the drafted settings is another value than before. Null when nothing is. */
export function commitProjectSettingDraft(
  projectId: string,
  group: SettingGroup,
  options?: { readonly history?: HistoryOptions },
): Promise<ProjectMutationOutcome> | null {
  const session = sessionForProject(projectId);
  if (!session) return null;
  const metadata = sessionMetadata(session);
  const changes = Object.entries(settingDraftOf(session, group) ?? {}).filter(
    ([field, value]) => metadata?.[field as keyof typeof metadata] !== value,
  );
  // Queued first, so that what is shown never falls back to the old value.
  const submission =
    changes.length > 0 ? queueProjectMetadataUpdate(projectId, Object.fromEntries(changes), options) : null;
  setSettingDraft(session, group, null);
  return submission;
}
