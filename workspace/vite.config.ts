import { fileURLToPath } from "node:url";

export default {
  // The page's files are found beside it, wherever they are served from.
  base: "./",
  // The script that colours the window before anything else is there.
  publicDir: fileURLToPath(new URL("../page/src/theme/firstPaint", import.meta.url)),
  envPrefix: ["RAVO_", "LOG_LEVEL"],
  build: {
    modulePreload: { polyfill: false },
    // The page's own policy allows no fonts that lie within a style sheet.
    assetsInlineLimit: (file: string) => (/\.(woff2?|ttf)$/.test(file) ? false : undefined),
    // In kB. The page comes from the same machine, not over a network.
    chunkSizeWarningLimit: 10_000,
  },
};
