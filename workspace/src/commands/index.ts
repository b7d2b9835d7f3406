export * from "./CommandListener.tsx";
export * from "./CommandNavigatorBinding.tsx";
export * from "./commandRegistry.ts";
export * from "./createAndOpenNewProject.ts";
export * from "./projectNavigation.ts";
export * from "./useFocusSourceMarking.ts";
