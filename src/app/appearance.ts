import { Family } from "./family.ts";

/** Theme, light or dark, skins and calm mode. */
export class Appearance extends Family {}
