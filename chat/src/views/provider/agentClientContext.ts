/*
 * Gathers from the app's view, the chats and the settings a plain object that describes the user's
 * situation to the agent service. Most of it is read synchronously from the view; the instruments
 * and the reverted operations are awaited together afterwards. Both of these catch the failures of
 * their reads and log them, so such a failure costs a field and not the request. Optional fields
 * are left out rather than sent empty, mostly by spreading a condition.
 */
import type { AgentTaskListSnapshot } from "@corvane/agent-contracts";
import type { AppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import type { ProjectChats, ProjectItem } from "@corvane/page/project/catalog";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { trackDeviceKind } from "@corvane/page/project/read";
import type { UserSettings } from "@corvane/page/settings";
import { drumKitsOfTracks, instrumentInstallService } from "@corvane/playback/library";
import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import { readChatTaskList } from "./chatLookup.ts";

interface ClientContextSource {
  readonly view: AppView;
  readonly chats: Pick<ProjectChats, "currentChatId" | "availableChats" | "chatsByProjectId">;
  readonly settings: Pick<UserSettings, "agent_can_download_instruments">;
  /** In place of the open ones. */
  readonly projectId?: string;
  readonly chatId?: string;
}

/** What the user has before them, as every request tells the hosted service. It reads the names of these fields. */
export interface AgentClientContext {
  readonly project: Readonly<Record<string, unknown>>;
  readonly availableTracks: readonly object[];
  readonly drumTrackMaps?: readonly object[];
  readonly availableClipsByTrack: Readonly<Record<string, readonly object[]>>;
  readonly currentTrackId?: string;
  readonly currentClipId?: string;
  /**
   * Present even without an open track, and then 0.
   */
  readonly currentTrackClipCount: number;
  readonly currentTrackUpdatedAt?: string;
  readonly agentTaskList?: AgentTaskListSnapshot;
  readonly agentCanDownloadInstruments?: true;
  readonly installedPresetIds?: readonly string[];
  /** Changes of the agent that were taken back since: their results in the chat still say that they succeeded. */
  readonly revertedOperationIds?: readonly string[];
}

export async function buildAgentClientContext(source: ClientContextSource): Promise<AgentClientContext> {
  // The defaults refer to `view` and `chats`, so those two have to be destructured before them.
  const { view, chats, settings, projectId = view.projectId, chatId = chats.currentChatId } = source;
  const { entities, lists, trackId: currentTrackId, activeClipId } = view;
  const trackIds = lists.tracksByProject.get(projectId) ?? [];
  // Keeps the gaps of missing records, because `tracks[index]` below must belong to
  // `trackIds[index]`. Only the drum kits get a filtered copy.
  const tracks = trackIds.map((id) => entities.tracks.get(id));
  const clipIdsOf = (trackId: string) => lists.clipsByTrack.get(trackId) ?? [];
  const drumTrackMaps = drumKitsOfTracks(tracks.filter((track) => track !== undefined));
  const currentTrack: (TrackRecord & Pick<ClipRecord, "updatedAt">) | undefined = entities.tracks.get(currentTrackId);
  // Without a chat ID there is nothing to look up. A list that is found but has no tasks is
  // dropped further down.
  const taskList = chatId ? readChatTaskList(chats, chatId, projectId) : undefined;
  const [instruments, revertedOperationIds] = await Promise.all([
    instrumentContext(settings),
    readRevertedOperationIds(projectId),
  ]);
  // Spreading false, undefined or an empty string adds no field, which is what makes the `&&`
  // lines work. For IDs this means that an empty string counts as nothing selected.
  return {
    project: projectContext(view, projectId),
    availableTracks: trackIds.map((id, index) => trackContext(id, tracks[index])),
    ...(drumTrackMaps.length > 0 && { drumTrackMaps }),
    availableClipsByTrack: Object.fromEntries(
      trackIds.map((id) => [
        id,
        clipIdsOf(id).map((clipId) => clipContext(clipId, entities.clips.get(clipId), clipId === activeClipId)),
      ]),
    ),
    ...(currentTrackId && { currentTrackId }),
    ...(activeClipId && { currentClipId: activeClipId }),
    currentTrackClipCount: currentTrackId ? clipIdsOf(currentTrackId).length : 0,
    ...pickDefined({ currentTrackUpdatedAt: currentTrack?.updatedAt }),
    ...(taskList && taskList.tasks.length > 0 && { agentTaskList: taskList }),
    ...instruments,
    ...(revertedOperationIds.length > 0 && { revertedOperationIds }),
  };
}

function projectContext(view: AppView, projectId: string): Readonly<Record<string, unknown>> {
  const { projects, projectName, confirmedRevision, activeCompositionSettings } = view;
  const { tempo, selectedKey, selectedScale, timeSignature } = activeCompositionSettings;
  const project: ProjectItem | undefined = projects.find(({ id }) => id === projectId);
  // Tempo and revision are tested by type, not truthiness, so that revision 0 is still sent. The
  // lifecycle is mentioned only when it is "local_only".
  return {
    ...(projectId && { id: projectId }),
    ...(projectName && { name: projectName }),
    ...(typeof tempo === "number" && { tempo }),
    ...(selectedKey && { key: selectedKey }),
    ...(selectedScale && { scale: selectedScale }),
    ...(timeSignature && { timeSignature }),
    ...(typeof confirmedRevision === "number" && { revision: confirmedRevision }),
    ...(project?.lifecycle === "local_only" && { lifecycle: "local_only" }),
  };
}

/**
 * A track whose record is missing is still listed, with its ID and the kind "midi".
 */
const trackContext = (id: string, track: TrackRecord | undefined) => ({
  id,
  ...(track && pickDefined({ name: track.name, instrumentId: track.instrumentId, deviceKind: trackDeviceKind(track) })),
  trackKind: track?.trackKind ?? "midi",
});

/**
 * Without a record only the ID and the selection remain. With one, a start of 4 and a length of 8
 * give an end of 12.
 */
const clipContext = (id: string, clip: ClipRecord | undefined, isSelected: boolean) => ({
  id,
  ...(clip?.name && { name: clip.name }),
  ...(clip && {
    startBeat: clip.startBeat,
    lengthBeats: clip.lengthBeats,
    endBeat: clip.startBeat + clip.lengthBeats,
  }),
  isSelected,
});

/** Read anew: the list that the chat holds is from when its last run ended. */
async function readRevertedOperationIds(projectId: string): Promise<readonly string[]> {
  try {
    // Without a project ID or a bridge this is undefined, which the next line turns into an empty
    // list.
    const turns = projectId ? await getLocalProjectBridge()?.listAgentMutationTurns(projectId) : undefined;
    const mutations = turns?.flatMap((turn) => turn.mutations) ?? [];
    // The empty array makes `flatMap` drop a mutation that wasn't reverted: of three mutations
    // with one reverted, one reference is left.
    return mutations.flatMap(({ revertStatus, receiptReference }) =>
      revertStatus === "reverted" ? receiptReference : [],
    );
  } catch (error) {
    pageLogger.warn("[ChatProvider] Couldn't read which changes were taken back:", error);
    return [];
  }
}

/** Without either field, the service goes by what every studio has. */
async function instrumentContext(
  settings: ClientContextSource["settings"],
): Promise<Pick<AgentClientContext, "agentCanDownloadInstruments" | "installedPresetIds">> {
  // Returns before hydrating, since the installed presets aren't reported when the agent may
  // download more.
  if (settings.agent_can_download_instruments) return { agentCanDownloadInstruments: true };
  try {
    await instrumentInstallService.hydrate();
  } catch (error) {
    pageLogger.warn("[ChatProvider] Instrument hydrate failed; omitting installedPresetIds for API fallback", error);
  }
  // Asked even after a failure, and the list is sent only if the service counts as hydrated. An
  // empty list would be sent too: it says that nothing is installed, whereas a missing field says
  // that it isn't known.
  return instrumentInstallService.isHydrated()
    ? { installedPresetIds: instrumentInstallService.getAssignablePresetIds() }
    : {};
}
