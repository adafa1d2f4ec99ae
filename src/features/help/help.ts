import { Door } from "#core/family.ts";
import { BoardPass } from "./board/board-pass.ts";
import { BoardPosts } from "./board/board-posts.ts";
import { VerifyCodes } from "./board/verify-codes.ts";

/** The ways in which a user gets help. */
export class Help extends Door {
  readonly pass = new BoardPass(this.app);
  readonly posts = new BoardPosts(this.app);
  readonly codes = new VerifyCodes(this.app);
}
