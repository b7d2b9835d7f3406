export * from "./AuthScreen.tsx";
export * from "./BrandMark.tsx";
