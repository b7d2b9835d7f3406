import type { InstrumentDownload } from "@corvane/playback/host";
import { findManifestInstrument } from "@corvane/playback/library";

/** An instrument that was never on this computer is known here by its id alone; the library's list has its name. */
export const resolveMissingInstrumentNames = (
  items: readonly InstrumentDownload[],
): Promise<readonly InstrumentDownload[]> =>
  Promise.all(
    items.map(async (item) => {
      if (item.displayName !== item.instrumentId) return item;
      const listed = await findManifestInstrument(item.instrumentId).catch(() => undefined);
      return listed?.displayName ? { ...item, displayName: listed.displayName } : item;
    }),
  );
