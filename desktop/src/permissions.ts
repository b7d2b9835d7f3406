import type { BrowserProcess } from "./browser/browserProcess.ts";
import type { DesktopPage, PageProfile, PermissionQuestion } from "./desktop.ts";

/** What the browser has to grant for what the application decides about. */
const BROWSER_GRANTS: Record<string, string[]> = {
  // The browser gives any MIDI only to who has both; the page's script still keeps them apart.
  midi: ["midi", "midiSysex"],
  midiSysex: ["midi", "midiSysex"],
  "clipboard-sanitized-write": ["clipboardSanitizedWrite"],
  "clipboard-read": ["clipboardReadWrite"],
};

/** The layer itself writes to the clipboard from the frame; a page gets there only by way of the application. */
const OWN_GRANTS = ["clipboardSanitizedWrite"];

export interface PermissionHandlers extends Pick<PageProfile, "onPermissionCheck" | "onPermissionRequest"> {
  isPermitted(kind: "check" | "request", permission: string, page: DesktopPage): Promise<boolean>;
  /** Says what is granted, and that everything else is refused. */
  tellBrowser(): Promise<void>;
  /** Does something for which the layer itself needs a permission. */
  withPermission<Answer>(permission: string, work: () => Promise<Answer>): Promise<Answer>;
}

/**
 * The browser refuses everything that it wasn't told to grant, and never asks the user. A page's script asks here first,
 * and what is granted here is then granted there.
 */
export function createPermissionHandlers(
  browser: () => Promise<BrowserProcess> | null,
  origins: () => string[],
): PermissionHandlers {
  const deciders: Record<"check" | "request", (question: PermissionQuestion) => boolean> = {
    check: () => false,
    request: () => false,
  };
  const granted = new Set<string>();

  async function tellBrowser(more: string[] = []) {
    const current = await browser();
    const permissions = [...OWN_GRANTS, ...[...granted, ...more].flatMap((name) => BROWSER_GRANTS[name] ?? [])];
    for (const origin of origins()) await current?.ask("Browser.grantPermissions", { origin, permissions });
  }

  return {
    tellBrowser: () => tellBrowser(),
    onPermissionCheck(decide) {
      deciders.check = decide;
    },
    onPermissionRequest(decide) {
      deciders.request = decide;
    },
    async isPermitted(kind, permission, page) {
      const from = kind === "request" ? page.address() : page.address().replace(/^(\w+:\/\/[^/]*).*/, "$1");
      const isGranted = deciders[kind]({ permission, page, from });
      if (isGranted) granted.add(permission);
      else granted.delete(permission);
      if (permission in BROWSER_GRANTS) await tellBrowser();
      return isGranted;
    },
    async withPermission(permission, work) {
      await tellBrowser([permission]);
      try {
        return await work();
      } finally {
        await tellBrowser();
      }
    },
  };
}
