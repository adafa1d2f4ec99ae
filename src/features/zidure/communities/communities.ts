/*
 * Brings the parts of the communities feature together in one object, which the app offers as
 * app.zidure.communities. Each part is given the app and nothing else, so none is handed its
 * siblings when it is made. They are built together with this object and stay the same for as long
 * as it lives.
 */
import { Door } from "#core/family.ts";
import { Invites } from "./joining/invites.ts";
import { Joining } from "./joining/joining.ts";
import { MemberRequests } from "./keys/member-requests.ts";
import { MyMarks } from "./keys/my-marks.ts";
import { Memberships } from "./members/memberships.ts";
import { CommunityPayments } from "./payments/community-payments.ts";
import { CommunityLikes } from "./posts/community-likes.ts";
import { CommunityPosting } from "./posts/community-posting.ts";
import { CommunityReposts } from "./posts/community-reposts.ts";
import { ClaimedHandles } from "./reading/claimed-handles.ts";
import { CommunityReading } from "./reading/community-reading.ts";
import { Standings } from "./reading/standing.ts";
import { CommunitySettings } from "./settings/community-settings.ts";
import { CommunityStaff } from "./staff/community-staff.ts";
import { Requesters } from "./staff/requesters.ts";
import { StaffDuties } from "./staff/staff-duties.ts";

/** Communities, whose posts only their members can read, or anybody where they are open. */
export class Communities extends Door {
  /**
   * Fields are set from top to bottom once the base class has provided app. While an earlier part
   * is being built, the later ones are still undefined on this object, so a constructor must not
   * count on them.
   */
  readonly marks = new MyMarks(this.app);
  readonly requests = new MemberRequests(this.app);
  readonly memberships = new Memberships(this.app);
  readonly claims = new ClaimedHandles(this.app);
  readonly standings = new Standings(this.app);
  readonly reading = new CommunityReading(this.app);
  readonly duties = new StaffDuties(this.app);
  readonly staff = new CommunityStaff(this.app);
  readonly requesters = new Requesters(this.app);
  readonly joining = new Joining(this.app);
  readonly invites = new Invites(this.app);
  readonly settings = new CommunitySettings(this.app);
  readonly payments = new CommunityPayments(this.app);
  readonly posting = new CommunityPosting(this.app);
  readonly likes = new CommunityLikes(this.app);
  readonly reposts = new CommunityReposts(this.app);
}
