import type { ElementBounds, PlainEdges, PlainEvent, WindowAnswer } from "@corvane/agent";
import { type DiagnosticEvent, safeParseDiagnosticEvent } from "@corvane/diagnostics";
import { audioSidecarEvents } from "./audioSidecarEvents.ts";
import { midiFileMembers } from "./midiFiles.ts";
import {
  appMenuChannelPrefix,
  chatAttachmentsChannelPrefix,
  createPlainClient,
  familyEvents,
  familyInvoke,
  fileBrowserChannelPrefix,
  localProjectChannelPrefix,
  onPlainEvent,
  type PageChannel,
} from "./pageChannel.ts";
import { supportMembers } from "./supportMembers.ts";

/** What the page learns of the process that it runs for. */
export interface BridgeSettings {
  /** As Node calls it: "darwin", "win32", "linux". */
  platform: string;
  /** Feature flags that a developer forces on; empty in an installed studio. */
  featureFlagsOverride: string;
  addresses: StudioAddresses;
}

/** An empty text is not set: then the page knows the address by itself, or there is none. */
export interface StudioAddresses {
  /** The hosted service: its requests, its chat and its live connection. */
  serviceBaseUrl: string;
  /** Where sessions are begun and renewed, and the public key with which the studio introduces itself there. */
  backendUrl: string;
  backendAnonKey: string;
  /** Where a sign-in is confirmed in the user's browser. */
  desktopSignInSiteUrl: string;
  /** The makers' web site. */
  siteUrl: string;
  /** Ends in "/instruments/". */
  instrumentsRemoteBase: string;
  /** Where the page tells of its errors: "https://<public key>@<host>/<project>"; empty where nobody wants to know. */
  crashReportDsn: string;
}

/** Everything that the studio's page can ask of the main process, made of the channels that both sides share. */
export function createDesktopBridge(
  road: PageChannel,
  edges: PlainEdges,
  { platform, featureFlagsOverride, addresses }: BridgeSettings,
) {
  const listen =
    <Payload>(event: PlainEvent<Payload>) =>
    (handler: (payload: Payload) => void) =>
      onPlainEvent(road, event, handler);

  const identity = createPlainClient(road, edges.identityEdge);
  const auth = createPlainClient(road, edges.authEdge);
  const window = createPlainClient(road, edges.windowEdge);
  const midiFiles = midiFileMembers(road, edges);

  return {
    isDesktop: true,
    featureFlagsOverride,
    platform,
    addresses,
    diagnostics: createBridgeDiagnosticChannel(road, edges),
    dragMidiFileSync: midiFiles.dragMidiFileSync,
    ...auth,
    getInstallationId: async () => textOrNothing(await auth.getInstallationId()),
    getAppVersion: async () => textOrNothing(await identity.getAppVersion().catch(() => undefined)),
    openThirdPartyNotices: createPlainClient(road, edges.noticesEdge).openThirdPartyNotices,
    ...supportMembers(road, edges),

    setWindowTitle: (title: string) =>
      window.setTitle(typeof title === "string" && title.trim() ? title : "Corvane Studio"),
    centerCursorOnElement: ({ left, top, width, height, pointerX, pointerY }: ElementBounds) => {
      const bounds = { left, top, width, height, pointerX, pointerY };
      return road.callSync(edges.cursorSyncEdge.centerOnElement.name, bounds) as WindowAnswer;
    },
    exportMidiFiles: midiFiles.exportMidiFiles,
    onServiceStanding: (handler: (isRunning: boolean) => void) =>
      listen(edges.serviceEvents.standing)((payload) => handler(payload?.isRunning !== false)),
    onDeepLink: listen(edges.launchEvents.deepLink),
    onFullscreenChange: (handler: (isFullscreen: boolean) => void) =>
      listen(edges.windowEvents.fullscreen)((payload) => handler(payload?.isFullscreen === true)),
    windowMinimize: window.minimize,
    windowToggleMaximize: window.toggleMaximize,
    windowClose: window.close,
    onMaximizedChange: (handler: (isMaximized: boolean) => void) =>
      listen(edges.windowEvents.maximized)((payload) => handler(payload?.isMaximized === true)),
    writeClipboardText: createPlainClient(road, edges.clipboardEdge).writeText,

    updates: { onEvent: listen(edges.updatesEvents.event), ...createPlainClient(road, edges.updatesEdge) },
    whatsNew: {
      ...createPlainClient(road, edges.whatsNewEdge),
      onOpen: (handler: () => void) => listen(edges.whatsNewEvents.open)(() => handler()),
    },
    getProfileStatus: identity.getProfileStatus,
    appMenu: {
      invoke: familyInvoke(road, appMenuChannelPrefix, "an app-menu"),
      on: familyEvents(road, appMenuChannelPrefix, "an app-menu"),
    },

    fileBrowser: {
      invoke: familyInvoke(road, fileBrowserChannelPrefix, "a file-browser"),
      on: familyEvents(road, fileBrowserChannelPrefix, "a file-browser"),
      getPathForFile: (file: object) => road.filePath(file),
    },
    chatAttachments: { invoke: familyInvoke(road, chatAttachmentsChannelPrefix, "a chat-attachments") },
    localProject: {
      invoke: familyInvoke(road, localProjectChannelPrefix, "a local-project"),
      on: familyEvents(road, localProjectChannelPrefix, "a local-project"),
    },
    /** The studio ends once the handler has: nothing that it saves is lost. */
    onFlushPendingSync: (handler: () => unknown) =>
      listen(edges.lifecycleEvents.flushPendingSync)(async () => {
        try {
          await handler();
        } catch (error) {
          console.error("[ravo-desktop] flush-pending-sync handler failed:", error);
        }
        road.send(edges.pageMessages.pendingSyncFlushed.name);
      }),

    tellEditStored: () => road.send(edges.pageMessages.editStored.name),
    tellFilesInWork: (isRunning: boolean) => road.send(edges.pageMessages.filesInWork.name, { isRunning }),

    audioImport: {
      ...createPlainClient(road, edges.audioImportEdge),
      onPicked: listen(edges.audioImportEvents.picked),
    },
    audioRecording: createPlainClient(road, edges.audioRecordingEdge),
    projectBundle: createPlainClient(road, edges.projectBundleEdge),
    mediaExport: {
      ...createPlainClient(road, edges.mediaExportEdge),
      onProgress: listen(edges.mediaExportEvents.progress),
    },
    userPreferences: createPlainClient(road, edges.userPreferencesEdge),
    launch: {
      ...createPlainClient(road, edges.launchEdge),
      onProjectFile: (handler: () => void) => listen(edges.launchEvents.projectFile)(() => handler()),
    },

    audioSidecar: { ...createPlainClient(road, edges.audioSidecarEdge), onEvent: audioSidecarEvents(road, edges) },
    generatedAudio: createPlainClient(road, edges.generatedAudioEdge),
    userPresets: createPlainClient(road, edges.userPresetsEdge),
  };
}

export type DesktopBridge = Readonly<ReturnType<typeof createDesktopBridge>>;

const textOrNothing = (answer: unknown): string | undefined => (typeof answer === "string" ? answer : undefined);

/** An event that isn't valid is dropped without a word: diagnostics never trouble who reports them. */
function createBridgeDiagnosticChannel(road: PageChannel, { pageMessages }: PlainEdges) {
  return {
    emit(event: DiagnosticEvent): void {
      const result = safeParseDiagnosticEvent(event);
      if (result.success) road.send(pageMessages.diagnostic.name, result.data);
    },
  };
}
