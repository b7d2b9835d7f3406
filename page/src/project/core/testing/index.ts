export { openProject, openStudioPage, type StudioPage } from "./openStudioPage.ts";
export { bindPageState } from "./pageState.ts";
export { testClip, testId, testProject, testTrack } from "./projects.ts";
