import type { LastOpenProjectRecord, MachinePreferences } from "@corvane/agent";
import { audioSidecarMembers } from "./audioSidecar.ts";
import {
  appMenuChannelPrefix,
  chatAttachmentsChannelPrefix,
  familyEvents,
  familyInvoke,
  fileBrowserChannelPrefix,
  localProjectChannelPrefix,
} from "./channelFamilies.ts";
import { createBridgeDiagnosticChannel } from "./diagnosticChannel.ts";
import { midiFileMembers } from "./midiFiles.ts";
import type { PageChannel, Unsubscribe } from "./pageChannel.ts";
import { supportMembers } from "./supportMembers.ts";

/** What the page learns of the process that it runs for. */
export interface BridgeSettings {
  /** As Node calls it: "darwin", "win32", "linux". */
  platform: string;
  /** Feature flags that a developer forces on; empty in an installed studio. */
  featureFlagsOverride: string;
}

/** An element's rectangle and the pointer, both in the page's coordinates. */
export interface ElementBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  pointerX?: number;
  pointerY?: number;
}

export type ProfileStatus =
  { locked: false } | { locked: true; storedDbVersion: number; lastAppVersion: string | null };

/** Whether a secret was kept in the system's protected storage; if not, the user is told why. */
export type SecretAnswer = { success: true } | { success: false; error?: string };

/**
 * Everything that the studio's page can ask of the main process. Where no type says more, the records belong to the part
 * of the studio that answers.
 */
export function createDesktopBridge(road: PageChannel, { platform, featureFlagsOverride }: BridgeSettings) {
  const invoke = <Answer = unknown>(channel: string, ...args: unknown[]) =>
    road.invoke(channel, ...args) as Promise<Answer>;
  const listen = <Payload = unknown>(channel: string, handler: (payload: Payload) => void): Unsubscribe =>
    road.on(channel, (payload) => handler(payload as Payload));

  const midiFiles = midiFileMembers(road);

  return {
    isDesktop: true,
    featureFlagsOverride,
    platform,
    diagnostics: createBridgeDiagnosticChannel(road),
    dragMidiFileSync: midiFiles.dragMidiFileSync,
    getAuthToken: () => invoke<string | null | undefined>("get-auth-token"),
    setAuthToken: (token: string | null) => invoke<SecretAnswer>("set-auth-token", token),
    getRefreshToken: () => invoke<string | null | undefined>("get-refresh-token"),
    setRefreshToken: (token: string | null) => invoke<SecretAnswer>("set-refresh-token", token),
    getInstallationId: async () => textOrNothing(await invoke("get-installation-id")),
    getAppVersion: async () => textOrNothing(await invoke("app/getVersion").catch(() => undefined)),
    openThirdPartyNotices: () => invoke<{ success: boolean; error?: string }>("app/open-third-party-notices"),
    ...supportMembers(road),

    setWindowTitle: (title: string) =>
      invoke<{ success: boolean; error?: string }>(
        "window/setTitle",
        typeof title === "string" && title.trim() ? title : "Corvane Studio",
      ),
    centerCursorOnElement: ({ left, top, width, height, pointerX, pointerY }: ElementBounds) =>
      road.callSync("cursor/centerOnElement", { left, top, width, height, pointerX, pointerY }) as {
        success: boolean;
        error?: string;
      },
    exportMidiFiles: midiFiles.exportMidiFiles,
    onDeepLink: (handler: (url: string) => void) => listen("deep-link", handler),
    onFullscreenChange: (handler: (isFullscreen: boolean) => void) =>
      listen<{ isFullscreen?: boolean }>("window/fullscreen", (payload) => handler(payload?.isFullscreen === true)),
    windowMinimize: () => invoke<void>("window/minimize"),
    windowToggleMaximize: () => invoke<{ isMaximized: boolean }>("window/toggleMaximize"),
    windowClose: () => invoke<void>("window/close"),
    onMaximizedChange: (handler: (isMaximized: boolean) => void) =>
      listen<{ isMaximized?: boolean }>("window/maximized", (payload) => handler(payload?.isMaximized === true)),
    writeClipboardText: (text: string) => invoke<{ success: boolean }>("app/clipboard-write-text", text),

    updates: {
      onEvent: (handler: (event: unknown) => void) => listen("updates:event", handler),
      getState: () => invoke("updates/get-state"),
      checkForUpdates: () => invoke<void>("updates/check"),
      setChannel: (channel: string) => invoke("updates/set-channel", channel),
      restart: () => invoke<void>("updates/restart"),
    },
    whatsNew: {
      load: () => invoke("whats-new/load"),
      onOpen: (handler: () => void) => listen("whats-new/open", () => handler()),
    },
    getProfileStatus: () => invoke<ProfileStatus>("app/profile-status"),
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
      listen("app/flush-pending-sync", async () => {
        try {
          await handler();
        } catch (error) {
          console.error("[ravo-desktop] flush-pending-sync handler failed:", error);
        }
        road.send("app/flush-pending-sync-done");
      }),

    audioImport: {
      pickAndImport: (input: object) => invoke("audio-import/pick-and-import", input),
      readPeakCache: (input: object) => invoke("audio-import/read-peak-cache", input),
      scheduleUnreferencedAssetGc: (input: object) => invoke("audio-import/schedule-unreferenced-asset-gc", input),
    },
    audioRecording: {
      startCapture: (input: object) => invoke("audio-recording/start-capture", input),
      stopCapture: () => invoke("audio-recording/stop-capture"),
      commitClip: (input: object) => invoke("audio-recording/commit-clip", input),
    },
    projectBundle: {
      importWithChooser: (input: object) => invoke("project-bundle/import-with-chooser", input),
    },
    mediaExport: {
      runWithChooser: (input: object) => invoke("media-export/run-with-chooser", input),
      cancel: (input: object) => invoke("media-export/cancel", input),
      onProgress: (handler: (progress: unknown) => void) => listen("media-export/progress", handler),
    },
    userPreferences: {
      /** As stored; nothing before the first start has stored any. */
      get: () => invoke("user-preferences/get"),
      set: (patch: Partial<MachinePreferences>) => invoke<MachinePreferences>("user-preferences/set", patch),
      getLastOpenProject: (userId: string) =>
        invoke<LastOpenProjectRecord | null>("user-preferences/get-last-project", userId),
      setLastOpenProject: (userId: string, value: LastOpenProjectRecord | null) =>
        invoke<void>("user-preferences/set-last-project", userId, value),
    },
    launch: {
      getRequest: () => invoke<{ projectUrls: string[] }>("launch/get-request"),
      hasProjectFile: () => invoke<boolean>("launch/has-project-file"),
      takeProjectFile: (input: { ownerUserId?: string }) => invoke("launch/take-project-file", input),
      onProjectFile: (handler: () => void) => listen("launch/project-file", () => handler()),
    },

    audioSidecar: audioSidecarMembers(road),
    generatedAudio: {
      generate: (input: object) => invoke("generated-audio/generate", input),
      generateAudio: (input: object) => invoke("generated-audio/generate-audio", input),
      promote: (input: object) => invoke("generated-audio/promote", input),
      cancel: (input: object) => invoke("generated-audio/cancel", input),
    },
    userPresets: {
      list: (deviceKind: string) => invoke("userPresets/list", deviceKind),
      get: (id: string) => invoke("userPresets/get", id),
      save: (input: object) => invoke("userPresets/save", input),
      overwrite: (id: string, input: object) => invoke("userPresets/overwrite", id, input),
      rename: (id: string, name: string) => invoke("userPresets/rename", id, name),
      duplicate: (id: string) => invoke("userPresets/duplicate", id),
      delete: (id: string) => invoke("userPresets/delete", id),
      materializeForProject: (id: string, projectId: string) =>
        invoke("userPresets/materializeForProject", id, projectId),
      exportPreset: (id: string) => invoke("userPresets/export", id),
      importPreset: () => invoke("userPresets/import"),
    },
  };
}

export type DesktopBridge = Readonly<ReturnType<typeof createDesktopBridge>>;

const textOrNothing = (answer: unknown): string | undefined => (typeof answer === "string" ? answer : undefined);
