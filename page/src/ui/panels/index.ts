export * from "./InspectorPanel.tsx";
