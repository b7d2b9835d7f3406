import { getFileBrowserBridge } from "../bridge/fileBrowserClient.ts";

/** Files that an automation driver drops are made by the page, and stand for those at these paths. */
export const driverDropPaths = new WeakMap<File, string>();

/** Empty when nobody knows where the file lies. */
export const pathForDroppedFile = (file: File): string =>
  driverDropPaths.get(file) ?? getFileBrowserBridge()?.getPathForFile(file) ?? "";
