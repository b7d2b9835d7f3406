export { CommandListener } from "./CommandListener.tsx";
export { CommandNavigatorBinding } from "./CommandNavigatorBinding.tsx";
export { createAndOpenNewProject } from "./createAndOpenNewProject.ts";
export { openOrOffer, openUnlessDeleted } from "./openOrOffer.ts";
export { navigateToProject } from "./projectNavigation.ts";
