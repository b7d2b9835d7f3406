export { InspectorPanel, InspectorPanelHeader, InspectorStatusNote } from "./InspectorPanel.tsx";
