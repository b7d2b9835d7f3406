import type { StudioAddresses } from "@corvane/bridge";
import type { Desktop, DesktopWindow } from "@corvane/desktop";
import type { DriverMode } from "./driverMode.ts";
import type { LocalService } from "./localService.ts";

/** The title of the window until the page sets another one. */
export const PRODUCT_NAME = "Corvane Studio";

/** What has to end before the studio may, in this order. */
export const SHUTDOWN_STEPS = [
  "flush pending sync",
  "stop asset transfers",
  "stop asset GC",
  "stop generated-audio work",
  "stop audio sidecar",
] as const;
type ShutdownStep = (typeof SHUTDOWN_STEPS)[number];

export interface StudioProgram {
  readonly desktop: Desktop;
  readonly driverMode: DriverMode;
  /** What this launch was given to open. */
  readonly args: string[];
  /** "production", or anything else while the studio is being developed. */
  readonly buildMode: string | undefined;
  /** Where the page's build lies, in a directory of its own. */
  readonly builtFiles: string;
  /** Where crash reports go; without it there are none. */
  readonly crashReportEndpoint: string | undefined;
  /** The hosted service in small, as a program; none where another service is named. */
  readonly serviceProgram?: string;
}

/** What the page is told of, and so is settled before anything else. */
export interface StudioSurroundings {
  /** Feature flags that a developer forces on in the page. */
  readonly featureFlagsOverride: string;
  readonly localService: LocalService | null;
  /** They may change once: when the local service has found its port taken. */
  readonly addresses: () => StudioAddresses;
}

/** What there is one of while the studio runs. Everything that registers with the shell is given it. */
export interface Studio extends StudioProgram, StudioSurroundings {
  /** The makers' web site; empty where none is set. It is the local service's where that has one. */
  readonly siteUrl: string;
  mainWindow: DesktopWindow | null;
  /** For whoever looks later: by then the user may have closed the window and opened another. */
  readonly getMainWindow: () => DesktopWindow | null;
  /** Opens another window where the last one was closed; null until start-up has opened the first. */
  reopenWindow: (() => void) | null;
  /** Whether the window's page has loaded and still lives. */
  isPageRunning: boolean;
  /** Whether the page imports, exports or copies something, which would be lost with it. */
  hasFilesInWork: boolean;
  /** Whether the user is being asked what to do after the window has crashed. */
  isRecovering: boolean;
  /** Withdraws that question, since there is a window that works. */
  onPageRunning: (() => void) | null;
  /** The page that the sign-in screen is opening: no other one gets the owner's key. */
  signInPage: string | null;
  /** What a part of the studio has to do in a step; a step that nothing needs is left out. */
  readonly shutdownWork: Map<ShutdownStep, () => unknown>;
  /** Closes each database and file of settings that the studio may have opened. */
  readonly openRepositories: Set<() => void>;
  /** The running shutdown, shared by everybody who asks for one. */
  shutdownInFlight: Promise<void> | null;
  isShutdownPrepared: boolean;
}

export function createStudio(program: StudioProgram, surroundings: StudioSurroundings): Studio {
  const studio: Studio = {
    ...program,
    ...surroundings,
    get siteUrl() {
      return surroundings.addresses().siteUrl;
    },
    mainWindow: null,
    getMainWindow: () => studio.mainWindow,
    reopenWindow: null,
    isPageRunning: false,
    hasFilesInWork: false,
    isRecovering: false,
    onPageRunning: null,
    signInPage: null,
    shutdownWork: new Map(),
    openRepositories: new Set(),
    shutdownInFlight: null,
    isShutdownPrepared: false,
  };
  return studio;
}
