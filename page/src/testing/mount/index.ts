export { mountTestPage, openSong, type TestPage } from "./mountTestPage.tsx";
