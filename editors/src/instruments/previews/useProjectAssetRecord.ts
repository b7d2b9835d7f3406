/*
 * Fetches the record of one project asset through the local project's bridge and keeps it in
 * component state together with the key it was asked for. The second hook judges that record, so
 * it says false as long as there is none.
 */
import type { ProjectAsset } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { assetPlayability } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { useEffect, useState } from "react";

/** What the open project knows of one of its sounds; nothing until it has answered. */
export function useProjectAssetRecord(assetId: string | null | undefined): ProjectAsset | null {
  const projectId = sessionStore.use.projectId();
  const [found, setFound] = useState<{ readonly key: string; readonly record: ProjectAsset | null } | null>(null);
  const key = `${projectId}:${assetId}`;
  useEffect(() => {
    const bridge = getLocalProjectBridge();
    if (!assetId || !projectId || !bridge) return undefined;
    let isWanted = true;
    // An answer that arrives after the ids changed or the component went is dropped. A failed
    // lookup is only logged, and the result stays null.
    bridge.getProjectAsset(projectId, assetId).then(
      (record) => isWanted && setFound({ key: `${projectId}:${assetId}`, record }),
      (error) => pageLogger.debug(`[instruments] asset ${assetId} can't be looked up`, error),
    );
    return () => {
      isWanted = false;
    };
  }, [projectId, assetId]);
  // Comparing keys hides the former asset's record in the very render in which the id changes,
  // before the effect has run again.
  return found?.key === key ? found.record : null;
}

/** Neither this computer nor the server has the file. */
export function useIsAssetMissing(assetId: string | null | undefined): boolean {
  const record = useProjectAssetRecord(assetId);
  return record !== null && assetPlayability(record) === "unavailable";
}
