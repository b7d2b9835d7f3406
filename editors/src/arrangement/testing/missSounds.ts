import type { Page } from "playwright-core";

/** The user comes back to the studio, which misses the files of these sounds by then. */
export async function missSounds(
  page: Page,
  sounds: readonly {
    readonly assetId: string;
    readonly remoteState: "available" | "missing";
    readonly isGivenUp?: true;
  }[],
  /** How the page comes to look. */
  cause = "focus",
): Promise<void> {
  await page.evaluate((missing) => {
    const { localProject } = globalThis.corvaneDesktop!;
    const data = missing.map((sound) => ({ ...sound, localState: "missing" }));
    const { invoke } = localProject;
    localProject.invoke = async (channel, ...args) =>
      channel === "localproject/list-project-assets" ? { ok: true, data } : invoke(channel, ...args);
  }, sounds);
  if (cause === "focus") await page.evaluate(() => window.dispatchEvent(new Event("focus")));
}
