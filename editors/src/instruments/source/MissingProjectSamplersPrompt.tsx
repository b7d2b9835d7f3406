/*
 * Decides which of two notices about missing instruments is on screen. While playback waits for
 * downloads the modal is shown; otherwise ProjectPrompt shows a toast for whatever the project
 * still lacks. ProjectPrompt looks again whenever the tracks or the install service change, and
 * compares lists of ids to know what was dismissed or has failed.
 */
import { pageLogger } from "@corvane/page/log";
import { useProjectView } from "@corvane/page/project/read";
import { type InstrumentDownload, transportStore } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { useCallback, useEffect, useRef, useState } from "react";
import {
  ensureProjectSamplerInstrumentsOnce,
  getProjectSamplerInstrumentStatus,
  playOrStop,
  withListedNames,
} from "../../transport/index.ts";
import { InstrumentDownloadModal } from "./InstrumentDownloadModal.tsx";
import { MissingInstrumentsToast } from "./MissingInstrumentsToast.tsx";

/** Offers to download what the open project plays and this computer lacks, and tells when playback waits for that. */
export function MissingProjectSamplersPrompt() {
  const { projectId } = useProjectView();
  const awaited = transportStore.use.playbackInstrumentDownloadWait() ?? [];
  // The prompt is hidden by a prop and not unmounted, so a dismissal or a failure is still known
  // once the modal has gone.
  return (
    <>
      <ProjectPrompt key={projectId} isHidden={awaited.length > 0} />
      {awaited.length > 0 && <InstrumentDownloadModal items={awaited} onCancel={playOrStop} />}
    </>
  );
}

/** What was dismissed in one project is offered again in the next. */
function ProjectPrompt({ isHidden }: { isHidden: boolean }) {
  const { tracks } = useProjectView();
  const [missing, setMissing] = useState<readonly InstrumentDownload[]>([]);
  const [dismissed, setDismissed] = useState("");
  const [isDownloading, setDownloading] = useState(false);
  /** What was still missing after a download. Anything else hasn't been tried. */
  const [failed, setFailed] = useState("");
  // Number of the latest refresh. Refreshes wait for hydration and names, so an older one can
  // finish last; if number 2 has begun, number 1 finds that its own number differs and drops its
  // result.
  const newest = useRef(0);

  const refresh = useCallback(async () => {
    newest.current += 1;
    const own = newest.current;
    // Until then, every instrument seems to be missing.
    if (!instrumentInstallService.isHydrated()) await instrumentInstallService.hydrate();
    const { instrumentIds, missing } = getProjectSamplerInstrumentStatus();
    instrumentInstallService.hastenStarterPack(instrumentIds);
    const named = await withListedNames(missing);
    if (own === newest.current) setMissing(named);
  }, []);
  useEffect(() => {
    void refresh();
    const unsubscribe = instrumentInstallService.subscribe(() => void refresh());
    return () => {
      // Makes refreshes still under way outdated, so none sets state for former tracks or after
      // unmounting.
      newest.current += 1;
      unsubscribe();
    };
  }, [tracks, refresh]);

  async function download() {
    setDownloading(true);
    try {
      await ensureProjectSamplerInstrumentsOnce();
    } catch (error) {
      pageLogger.warn("[MissingProjectSamplersPrompt] download failed:", error);
    } finally {
      // Runs after success and failure alike, since a download that didn't throw may still leave
      // something missing. The status is read afresh because missing is from the render in which
      // the download began.
      setFailed(keyOf(getProjectSamplerInstrumentStatus().missing));
      setDownloading(false);
      await refresh();
    }
  }

  const key = keyOf(missing);
  // The dismissal holds for exactly this list. After "a,b" was dismissed, a further missing "c"
  // makes the key "a,b,c" and the toast returns.
  if (isHidden || key === "" || key === dismissed) return null;
  return (
    <MissingInstrumentsToast
      items={missing}
      isDownloading={isDownloading}
      // Choosing an instrument may have begun a download, too.
      hasFailed={
        key === failed ||
        missing.some(({ instrumentId }) => instrumentInstallService.getStatus(instrumentId) === "failed")
      }
      onDownload={() => void download()}
      onDismiss={() => setDismissed(key)}
    />
  );
}

const keyOf = (items: readonly InstrumentDownload[]): string => items.map(({ instrumentId }) => instrumentId).join(",");
