/*
 * Splits one update of a project among the places where its parts are kept: the name goes to this
 * device's catalog if there is one, texts and settings become operations, and the meter has a
 * command of its own. The steps run one after another, each waiting for the one before. The page's
 * catalog view is told last, so it hears nothing of an update that failed on the way. A failure is
 * logged and then thrown on to the caller.
 */
import { pickDefined } from "@corvane/sound-catalog";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { refreshWorkingProjection } from "../adoption/adoptTransition.ts";
import { localProjectLifecycle, renameLocalProject } from "../catalog/catalogClient.ts";
import type { HistoryOptions } from "../history/recordHistoryStep.ts";
import { ProjectCommandRejectedError, requireAcceptedChange } from "../mutations/mutationOutcome.ts";
import { commitProjectMutation } from "../mutations/submitProjectMutation.ts";
import { changeProjectMeter } from "../mutations/submitResolvedCommand.ts";
import { sessionForProject } from "../projectSession.ts";
import { hasLocalProjectBridge } from "../store/localProjectBridge.ts";
import { type ProjectSettings, queueProjectMetadataUpdate } from "./queueProjectMetadataUpdate.ts";

interface ProjectUpdate extends ProjectSettings {
  /** Only this device's: how the arrangement shows the project. */
  readonly arrangementTrackHeights?: Readonly<Record<string, number>>;
}

interface UpdateOptions {
  readonly history?: HistoryOptions;
}

/** Changes a project's name, its description or its settings, each where it is kept. What was done before a failure stays. */
export async function updateProject(
  projectId: string,
  update: ProjectUpdate,
  options: UpdateOptions = {},
): Promise<void> {
  try {
    await applyProjectUpdate(projectId, update, options);
  } catch (error) {
    pageLogger.error("[ProjectSlice] updateProject failed:", error);
    throw error;
  }
}

async function applyProjectUpdate(projectId: string, update: ProjectUpdate, { history }: UpdateOptions): Promise<void> {
  // What is named here is handled on its own below. The rest is sent as settings, so a new field
  // that only this device keeps has to be taken out here too.
  const { arrangementTrackHeights, name, description, tags, timeSignature, ...settings } = update;
  const lifecycle = await localProjectLifecycle(projectId);
  const isLocalOnly = lifecycle === "local_only";
  // Renaming comes first, because the catalog may answer with another name than the one asked for,
  // and the later steps need that one.
  const takenName = name === undefined ? undefined : await renameProject(projectId, name, isLocalOnly);

  // The catalog has already written the name of a project that is only on this device. If "Song"
  // becomes "Song 2", such a project sends no name, while others send "Song 2"; the view gets
  // "Song 2" in both cases.
  const texts = pickDefined({ name: isLocalOnly ? undefined : takenName, description, tags });
  if (Object.keys(texts).length > 0) {
    await commitProjectMutation({ projectId, ops: [{ type: "project.update", updates: texts }], history });
  }
  const otherSettings = pickDefined(settings);
  if (Object.keys(otherSettings).length > 0) {
    requireAcceptedChange(await queueProjectMetadataUpdate(projectId, otherSettings, { history }));
  }
  if (timeSignature) await changeMeter(projectId, timeSignature);

  const shown = pickDefined({ name: takenName, description, tags, arrangementTrackHeights });
  if (Object.keys(shown).length > 0) projectMetadataPublisher.applyProjectCatalogView(projectId, shown);
}

/** Answers the name that the project has now: no two in the catalog have the same. */
async function renameProject(projectId: string, name: string, isLocalOnly: boolean): Promise<string> {
  // Without the local store there is no catalog to rename in, and the name is taken as given.
  if (!hasLocalProjectBridge()) return name;
  const entry = await renameLocalProject(projectId, name);
  const session = sessionForProject(projectId);
  // No operation will carry this name, so the open project has to be refreshed to show it.
  if (isLocalOnly && session) await refreshWorkingProjection(session, "projection-repair");
  return entry.name;
}

async function changeMeter(projectId: string, timeSignature: string): Promise<void> {
  const result = await changeProjectMeter(timeSignature, projectId);
  // No result counts as nothing to do. Otherwise the change can fail as a whole, or be accepted
  // with a refusal inside; both are thrown, so that the caller doesn't take either for a success.
  if (!result) return;
  if (result.status !== "accepted") throw result.error;
  if (result.rejected) throw new ProjectCommandRejectedError(result.requestKey, new Error(result.rejected));
}
