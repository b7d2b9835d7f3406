import { registerPlainEdge, whatsNewEdge } from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { developmentBaseUrlOverride, resolveWhatsNewBaseUrl } from "./siteAddress.ts";
import { loadWhatsNewContent } from "./whatsNewContent.ts";

interface WhatsNewChannelOptions {
  desktop: Pick<Desktop, "app" | "requests">;
  assertTrustedSender: (request: PageRequest) => void;
  /** The makers' web site; empty where none is set. The studio's own service may move there while it starts. */
  siteUrl: () => string;
}

export function registerWhatsNewIpc({ desktop, assertTrustedSender, siteUrl }: WhatsNewChannelOptions): void {
  const { app, requests } = desktop;
  const load = () => {
    const developmentUrl = developmentBaseUrlOverride(app);
    return loadWhatsNewContent(app.version, {
      baseUrl: resolveWhatsNewBaseUrl(siteUrl(), developmentUrl),
      previewInDevelopment: developmentUrl !== undefined,
    });
  };
  registerPlainEdge(requests, whatsNewEdge, { load }, { assertTrustedSender });
}
