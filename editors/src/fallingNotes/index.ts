export { FallingNotesView } from "./FallingNotesView.tsx";
