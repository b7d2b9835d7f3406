export { testClip, testId, testProject, testTrack } from "../../project/core/testing/projects.ts";
export { mountTestPage, type TestPage } from "./mountTestPage.tsx";
export { openSong } from "./openSong.ts";
