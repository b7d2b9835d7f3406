import { readFileSync } from "node:fs";

/** Colours the window before anything else is there. Within the document, it waits for no answer of a busy studio. */
const firstPaint = {
  name: "first-paint",
  transformIndexHtml: {
    order: "pre" as const,
    handler(html: string) {
      const script = readFileSync(new URL("../page/src/theme/firstPaint/first-paint.js", import.meta.url), "utf8");
      return html.replace(`<script src="/first-paint.js"></script>`, () => `<script>\n${script}</script>`);
    },
  },
};

/**
 * What the page starts with comes in several files: the browser reads each in a thread of its own. None imports a later one.
 */
const startFiles = {
  // What the page forbids its libraries is said before the next file uses them.
  libraries: /node_modules|strictPage/,
  page: /[\\/](packages|bridge|page)[\\/]/,
  editors: /[\\/](playback|editors)[\\/]/,
  chat: /[\\/]chat[\\/]/,
};

// Tests build the page too, and set this to "test": React would then be its slower development build.
process.env.NODE_ENV = "production";

export default {
  // The page's files are found beside it, wherever they are served from.
  base: "./",
  publicDir: false,
  plugins: [firstPaint],
  envPrefix: ["RAVO_", "LOG_LEVEL"],
  build: {
    emptyOutDir: false,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: Object.entries(startFiles).map(([name, test]) => ({ name, test, tags: ["$initial"] })),
        },
      },
    },
    // The page's own policy allows no fonts that lie within a style sheet.
    assetsInlineLimit: (file: string) => (/\.(woff2?|ttf)$/.test(file) ? false : undefined),
    // In kB. The page comes from the same machine, not over a network.
    chunkSizeWarningLimit: 10_000,
  },
};
