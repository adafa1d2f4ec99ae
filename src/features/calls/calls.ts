import { Door } from "#core/family.ts";
import { CallEngine } from "./engine/call-engine.ts";

/** Calls by voice and video: the engine that runs one, and all that rings for it, shows it and keeps it. */
export class Calls extends Door {
  readonly engine = new CallEngine(this.app);
}
