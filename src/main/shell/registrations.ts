/*
 * Holds the ordered table of what the studio starts, and picks from it the entries of one phase.
 * Each entry's `register` takes the shared `Studio` object and connects a module to it, often by
 * handing over functions of other modules, so that this table is where they meet. What has to be
 * ended or closed later is left behind as functions in `shutdownWork` and `openRepositories`;
 * registering merely stores these. Entries that ask for the project repository while they register
 * belong to the "unlocked profile" phase.
 */
import { registerAppMenuIpc } from "../appMenu/index.ts";
import {
  getAssetTransferWorker,
  startAssetGc,
  startAssetTransfers,
  stopAssetGc,
  stopAssetTransfers,
} from "../assetTransfers/index.ts";
import {
  readAudioAnalysisCache,
  registerAudioImportIpc,
  registerAudioRecordingIpc,
  writeAudioAnalysisCache,
} from "../audioFiles/index.ts";
import { endAudioSidecarService, registerAudioSidecarIpc, resolveVerifiedProjectAsset } from "../audioSidecar/index.ts";
import { registerChatAttachmentIpc } from "../chatAttachments/index.ts";
import { registerCursorIpc, registerThirdPartyNoticesIpc } from "../cursor/index.ts";
import { registerMediaExportIpc, removeKilledExports } from "../export/index.ts";
import { registerDriverDropFiles, registerFileBrowserIpc } from "../fileBrowser/index.ts";
import { registerGeneratedAudioIpc, shutdownGeneratedAudio } from "../generatedAudio/index.ts";
import { registerLaunchIpc } from "../launch/index.ts";
import {
  closeLocalProjectRepository,
  getLocalProjectRepository,
  registerLocalProjectIpc,
} from "../localProject/index.ts";
import { getUserDataDirectory } from "../localProject/userDataDirectory.ts";
import { registerMidiFileIpc } from "../midiDrag/index.ts";
import {
  buildProjectBundleBytes,
  exportProjectBundleWithChooser,
  importProjectBundleFile,
  projectBundleImportFailure,
  projectBundleProjectedByteLength,
  registerProjectBundleImportIpc,
} from "../projectBundles/index.ts";
import {
  loadAvailableBundleAssets,
  registerSupportDiagnosticBundleIpc,
  registerSupportProjectBundleIpc,
  registerSupportRuntimeInfoIpc,
  type VerifyAsset,
} from "../support/index.ts";
import { registerUserPreferencesIpc, writeUnsavedPreferences } from "../userPreferences/index.ts";
import { closeUserPresetRepository, registerUserPresetIpc } from "../userPresets/index.ts";
import { registerWhatsNewIpc } from "../whatsNew/index.ts";
import { registerClipboardChannel } from "./clipboardChannel.ts";
import { openDiagnosticBridge } from "./diagnosticForwarding.ts";
import { followFilesInWork } from "./filesInWork.ts";
import { requestRendererFlushPendingSync } from "./flushPendingSync.ts";
import { registerIdentityChannels } from "./identityChannels.ts";
import { registerSignIn } from "./signIn.ts";
import type { Studio } from "./studio.ts";
import { noteTemporaryDragFile, TEMPORARY_DRAG_DIRECTORY } from "./temporaryDragFiles.ts";
import { assertTrustedRendererSender, isTrustedRendererWebContents } from "./trustedSender.ts";
import { registerWindowChannels } from "./windowChannels.ts";

export interface Registration {
  name: string;
  /**
   * "at load": at once, so that no page can ask too early. "always": when the application is ready. "unlocked profile":
   * after those, unless the database belongs to a newer build.
   */
  when: "at load" | "always" | "unlocked profile";
  /**
   * The result carries no meaning: some entries return what `shutdownWork.set` gives back, the
   * last one returns the repository.
   */
  register(studio: Studio): unknown;
}

/**
 * Spread into the options of the entries that take these checks, so that they all judge a sender
 * by the same two functions.
 */
const TRUST = { assertTrustedSender: assertTrustedRendererSender, isTrustedSender: isTrustedRendererWebContents };

/**
 * What the studio consists of, in the order in which it starts. Whatever has to end before the studio does puts its work
 * into `shutdownWork`.
 */
const REGISTRATIONS: readonly Registration[] = [
  {
    name: "version and profile",
    when: "at load",
    register: registerIdentityChannels,
  },
  { name: "window", when: "at load", register: registerWindowChannels },
  { name: "files in work", when: "at load", register: followFilesInWork },
  { name: "pointer", when: "at load", register: ({ desktop }) => registerCursorIpc(desktop, TRUST) },
  {
    name: "application menu",
    when: "at load",
    register: ({ desktop }) => registerAppMenuIpc({ requests: desktop.requests, ...TRUST }),
  },
  { name: "clipboard", when: "at load", register: ({ desktop }) => registerClipboardChannel(desktop) },
  {
    name: "MIDI files",
    when: "at load",
    register: ({ desktop, getMainWindow }) =>
      registerMidiFileIpc({
        desktop,
        getMainWindow,
        dragFolder: { directory: TEMPORARY_DRAG_DIRECTORY, noteTemporaryFile: noteTemporaryDragFile },
        ...TRUST,
      }),
  },
  { name: "sign-in", when: "at load", register: registerSignIn },
  {
    name: "pending sync",
    when: "at load",
    // Stores the flush without running it. The closure keeps `studio` for the moment when the
    // stored function is called.
    register: (studio) => studio.shutdownWork.set("flush pending sync", () => requestRendererFlushPendingSync(studio)),
  },

  { name: "diagnostic bridge", when: "always", register: openDiagnosticBridge },
  {
    name: "support runtime information",
    when: "always",
    register: ({ desktop }) => registerSupportRuntimeInfoIpc({ desktop, ...TRUST }),
  },
  {
    name: "support diagnostic bundle",
    when: "always",
    register: ({ desktop }) => registerSupportDiagnosticBundleIpc({ requests: desktop.requests, ...TRUST }),
  },
  {
    name: "audio host",
    when: "always",
    register({ desktop, shutdownWork }) {
      const analysisCache = { read: readAudioAnalysisCache, write: writeAudioAnalysisCache };
      registerAudioSidecarIpc({ desktop, analysisCache, ...TRUST });
      // Stored only after the registration has returned; if that throws, no stop is left behind
      // for a host that was never set up.
      shutdownWork.set("stop audio sidecar", endAudioSidecarService);
    },
  },
  {
    name: "launch",
    when: "always",
    register: ({ desktop }) =>
      registerLaunchIpc({
        requests: desktop.requests,
        getUserDataPath: getUserDataDirectory,
        // The repository is looked up at each import, not while registering: this entry also runs
        // when the profile is locked, and a lookup at that point would ask for a database that has
        // to stay closed. Because the function is async, a lookup that throws becomes a rejected
        // promise.
        importProjectFile: async (file) => importProjectBundleFile({ ...file, repo: getLocalProjectRepository() }),
        importFailureOf: projectBundleImportFailure,
        ...TRUST,
      }),
  },
  {
    name: "user preferences",
    when: "always",
    register({ desktop, openRepositories }) {
      // Added before the handlers are registered, so that the write is in place by the time a page
      // can change a preference.
      openRepositories.add(writeUnsavedPreferences);
      registerUserPreferencesIpc({ requests: desktop.requests, ...TRUST });
    },
  },
  {
    name: "open-source notices",
    when: "always",
    register: ({ desktop }) => registerThirdPartyNoticesIpc({ desktop, ...TRUST }),
  },
  {
    name: "what's new",
    when: "always",
    // `siteUrl` goes in as a function that reads it from `studio` at each call. Taking it out of
    // the parameter, as other entries do with `desktop`, would fix the value at registration.
    register: (studio) => registerWhatsNewIpc({ desktop: studio.desktop, siteUrl: () => studio.siteUrl, ...TRUST }),
  },
  {
    name: "dropped files of test drivers",
    when: "always",
    register: ({ driverMode, getMainWindow }) => registerDriverDropFiles(process, driverMode, getMainWindow),
  },

  {
    name: "local project",
    when: "unlocked profile",
    register({ desktop, openRepositories }) {
      // Goes in ahead of the handlers, so that the closing is arranged before the first request
      // can reach the repository.
      openRepositories.add(closeLocalProjectRepository);
      registerLocalProjectIpc({ desktop, ...TRUST });
    },
  },
  {
    name: "file browser",
    when: "unlocked profile",
    register: ({ desktop }) => registerFileBrowserIpc({ desktop, ...TRUST }),
  },
  {
    name: "user presets",
    when: "unlocked profile",
    register({ desktop, getMainWindow, openRepositories }) {
      openRepositories.add(closeUserPresetRepository);
      registerUserPresetIpc({ desktop, getMainWindow, ...TRUST });
    },
  },
  {
    name: "audio import",
    when: "unlocked profile",
    register: ({ desktop }) => registerAudioImportIpc({ desktop, ...TRUST }),
  },
  {
    name: "audio recording",
    when: "unlocked profile",
    register: ({ desktop }) => registerAudioRecordingIpc({ desktop, ...TRUST }),
  },
  {
    name: "generated audio",
    when: "unlocked profile",
    register({ desktop, shutdownWork }) {
      registerGeneratedAudioIpc({ desktop, ...TRUST });
      shutdownWork.set("stop generated-audio work", shutdownGeneratedAudio);
    },
  },
  {
    name: "chat attachments",
    when: "unlocked profile",
    // The worker is passed as a getter because "asset transfers" stands further down in the table:
    // when this entry runs in its turn, `startAssetTransfers` has not been called yet.
    register: ({ desktop }) =>
      registerChatAttachmentIpc({ desktop, getTransferWorker: getAssetTransferWorker, ...TRUST }),
  },
  {
    name: "asset transfers",
    when: "unlocked profile",
    register({ desktop, shutdownWork }) {
      startAssetTransfers(desktop);
      // Each stop is stored right after its start. If `startAssetGc` throws, the transfers that
      // are already running can still be stopped.
      shutdownWork.set("stop asset transfers", stopAssetTransfers);
      startAssetGc();
      shutdownWork.set("stop asset GC", stopAssetGc);
    },
  },
  {
    name: "media export",
    when: "unlocked profile",
    register({ desktop, getMainWindow }) {
      registerMediaExportIpc({ desktop, getMainWindow, exportProjectBundleWithChooser, ...TRUST });
      // Not awaited, so the entries after this one don't wait for the removal.
      void removeKilledExports(getUserDataDirectory());
    },
  },
  {
    name: "project bundle import",
    when: "unlocked profile",
    register: ({ desktop }) => registerProjectBundleImportIpc({ desktop, ...TRUST }),
  },
  {
    name: "support project bundle",
    when: "unlocked profile",
    register: ({ desktop }) => registerSupportProjectBundle(desktop.requests),
  },
  { name: "local project repository", when: "unlocked profile", register: getLocalProjectRepository },
];

/**
 * Looks up the repository and the user data directory once and shares them among the callbacks
 * below. The lookup happens during registration, unlike in "launch", so this may be called only
 * when the profile is unlocked.
 */
function registerSupportProjectBundle(requests: Studio["desktop"]["requests"]): void {
  const repo = getLocalProjectRepository();
  const userDataPath = getUserDataDirectory();
  // Fits the sidecar's resolver to the shape that `loadAvailableBundleAssets` calls. The hash and
  // length that come with an asset are passed on as the expected ones, and `repo` and
  // `userDataPath` are bound here, so the loader needs to know neither.
  const verifyAsset: VerifyAsset = (projectId, assetId, { contentHash, byteLength }) =>
    resolveVerifiedProjectAsset({
      repo,
      userDataPath,
      projectId,
      assetId,
      expectedContentHash: contentHash,
      expectedByteLength: byteLength,
      surface: "export",
    });
  registerSupportProjectBundleIpc({
    requests,
    // The arrow function keeps the call on `repo`; handed over bare, `getProjectState` would lose
    // its `this`.
    readProjectState: (projectId) => repo.getProjectState(projectId),
    loadAssets: (projectId, snapshot) =>
      loadAvailableBundleAssets({ repository: repo, verifyAsset }, projectId, snapshot),
    projectedByteLength: projectBundleProjectedByteLength,
    buildBundle: buildProjectBundleBytes,
    ...TRUST,
  });
}

/**
 * Filtering keeps the order of the table, so moving an entry changes when it starts only among
 * those of its own phase. The match is exact: "always" yields the entries from "diagnostic bridge"
 * to "dropped files of test drivers" and none of those marked "at load", so each phase has to be
 * asked for by itself.
 */
export const registrationsFor = (when: Registration["when"]): Registration[] =>
  REGISTRATIONS.filter((registration) => registration.when === when);
