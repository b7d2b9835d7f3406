export { openStudioNetwork, type StudioNetwork } from "./studioNetwork.ts";
