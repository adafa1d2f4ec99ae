import { Door } from "#core/family.ts";
import { MyMarks } from "./keys/my-marks.ts";
import { Memberships } from "./members/memberships.ts";
import { Drafts } from "./posts/drafts.ts";

/** Communities, whose posts only their members can read, or anybody where they are open. */
export class Communities extends Door {
  readonly marks = new MyMarks(this.app);
  readonly memberships = new Memberships(this.app);
  readonly drafts = new Drafts(this.app);
}
