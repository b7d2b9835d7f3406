export default {
  // The page's files are found beside it, wherever they are served from.
  base: "./",
  envPrefix: ["RAVO_", "LOG_LEVEL"],
  build: {
    modulePreload: { polyfill: false },
    // In kB. The page comes from the same machine, not over a network.
    chunkSizeWarningLimit: 10_000,
  },
};
