/*
 * Answers the two questions of the identity edge, app version and profile status, over the
 * desktop's requests, with the trusted-sender check passed along and both named as open to all.
 */
import { identityEdge, registerPlainEdge } from "@corvane/agent";
import { getProfileStatus } from "../localProject/index.ts";
import type { Studio } from "./studio.ts";
import { assertTrustedRendererSender } from "./trustedSender.ts";

/** What any page may know from the first moment. */
export function registerIdentityChannels({ desktop }: Studio): void {
  registerPlainEdge(
    desktop.requests,
    identityEdge,
    { getAppVersion: () => desktop.app.version, getProfileStatus },
    { assertTrustedSender: assertTrustedRendererSender, openToAll: ["getAppVersion", "getProfileStatus"] },
  );
}
