import { join } from "node:path";
import { openArrangementPages } from "../../testing/openArrangementPage.ts";

/** The arrangement's page with the real track headers, and an instrument to download. */
export const openHeaderPages = () =>
  openArrangementPages(join(import.meta.dirname, "headersPage"), (page) =>
    page.route(
      ({ pathname }) => pathname === "/instruments/manifest.json",
      (route) => route.fulfill({ json: MANIFEST }),
    ),
  );

const MANIFEST = {
  version: 1,
  instruments: [{ id: "Kora", displayName: "Kora", samples: [{ path: "Kora/C4.wav", noteName: "C4", midiNote: 60 }] }],
};
