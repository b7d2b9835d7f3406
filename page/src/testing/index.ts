export {
  buildStorePages,
  buildTestPages,
  launchBrowser,
  ORIGIN,
  openPage,
  stopClock,
  type TestPages,
} from "./buildTestPages.ts";
export { measureFrames } from "./measureFrames.ts";
