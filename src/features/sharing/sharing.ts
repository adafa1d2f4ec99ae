import { Door } from "#core/family.ts";
import { Forwarding } from "./forwarding/forwarding.ts";

/** Passes messages on to other chats, and takes in what other programs hand over. */
export class Sharing extends Door {
  readonly forwarding = new Forwarding(this.app);
}
