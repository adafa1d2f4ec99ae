import { Door } from "#core/family.ts";
import { Forwarding } from "./forwarding/forwarding.ts";
import { ShareIn } from "./share-in/share-in.ts";
import { WaitingItems } from "./share-in/waiting-items.ts";

/** Passes messages on to other chats, and takes in what other programs hand over. */
export class Sharing extends Door {
  readonly forwarding = new Forwarding(this.app);
  readonly waiting = new WaitingItems(this.app);
  readonly shareIn = new ShareIn(this.app);
}
