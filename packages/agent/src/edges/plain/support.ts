import { plainChannel, plainEvent } from "./plainEdge.ts";
import type { UpdateChannel } from "./updates.ts";

export interface SupportRuntimeInfo {
  version: string;
  isPackaged: boolean;
  updateChannel: "dev" | UpdateChannel;
  /** Of what the studio's own process runs on. */
  shellVersion?: string;
  /** Of the browser that shows the page. */
  engineVersion?: string;
  installationId?: string;
  os?: string;
  arch?: string;
}

export interface SupportProjectBundle {
  fileName: string;
  contentBase64: string;
  byteLength: number;
  /** Assets that would have made the bundle too large. */
  omittedAssetCount: number;
}

export const runtimeInfoEdge = { getRuntimeInfo: plainChannel<() => SupportRuntimeInfo>("support/runtime-info") };
/** The page passes the record on as it is. */
export const diagnosticBundleEdge = { getDiagnosticBundle: plainChannel<() => object>("support/diagnostic-bundle") };
export const supportProjectEdge = {
  getProjectBundle: plainChannel<(input: { projectId: string }) => SupportProjectBundle | undefined>(
    "support/project-bundle",
    1,
  ),
};

export const noticesEdge = {
  openThirdPartyNotices:
    plainChannel<() => { success: true } | { success: false; error: string }>("app/open-third-party-notices"),
};

export interface WhatsNewSlide {
  title: string;
  body: string;
  media: { kind: "image" | "video"; src: string; alt?: string };
}

export interface WhatsNewSpotlight {
  changelogUrl: string;
  slides: WhatsNewSlide[];
}

/** What a user is told after an update. */
export interface WhatsNewContent {
  version: string;
  spotlight: WhatsNewSpotlight | null;
  highlights: string[];
  /** Empty where no web site is set. */
  releaseNotesUrl: string;
  /** Shown even to who has seen this version. */
  previewInDevelopment: boolean;
}

export const whatsNewEdge = { load: plainChannel<() => WhatsNewContent>("whats-new/load") };
export const whatsNewEvents = { open: plainEvent("whats-new/open") };
