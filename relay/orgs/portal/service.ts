import { PageService } from "../../pages/page-service.ts";

/** Asks the relay for this page. The token is in memory alone, so whoever reloads the page signs in anew. */
export class Service extends PageService {
  constructor() {
    const reasons = {
      org_suspended: "This organisation is paused.",
      not_member: "That person is not in the organisation any more.",
      too_many_codes: "Too many codes wait to be used.",
    };
    super("/api/portal", reasons, "x-velmura-portal");
  }

  async signIn(pub: string): Promise<void> {
    this.token = "";
    const { token } = await this.ask<{ token: string }>("POST", "", { pub });
    this.token = token;
  }
}
