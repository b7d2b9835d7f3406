/*
 * Counts the projects by listing the whole catalog over the desktop bridge and taking its length;
 * without a bridge the callback throws instead of giving a channel.
 */
import { catalogChannels, createEdgeClient } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";

/** As the database on this device has them. */
export async function countLocalProjects(): Promise<number> {
  const client = createEdgeClient(catalogChannels, () => {
    const bridge = desktopBridge();
    if (!bridge) throw new Error("This page has no way to the studio.");
    return bridge.localProject.invoke;
  });
  return (await client.listCatalogProjects()).length;
}
