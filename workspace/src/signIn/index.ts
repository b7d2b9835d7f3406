export * from "./AuthScreen.tsx";
export * from "./BrandMark.tsx";
export * from "./Gate.tsx";
