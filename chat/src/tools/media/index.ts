export { getMediaRequestRegistry } from "./requests/mediaRequestRegistry.ts";
