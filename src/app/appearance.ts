import { Family } from "./family.ts";

/** Theme, light or dark, skins, calm mode and the language of the screens. */
export class Appearance extends Family {}
