// The only place below `app/` that names the application. They are types, so nothing of it is loaded from here.
export type { AppState } from "#app/app-state.ts";
export type { Program } from "#app/program.ts";
