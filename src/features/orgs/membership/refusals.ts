import type { AppState } from "#core/hall.ts";
import { EchoApiError } from "#features/zidure/service/echo-api-error.ts";
import { noAnswer, refusalText } from "#features/zidure/service/refusal-texts.ts";

export { noAnswer };

const sentencesOn = (device: string) => ({
  orgs_closed: "Organisations are not open yet.",
  no_code: "That code is not valid, or has been used.",
  already: "This account is already in that organisation.",
  offboarded: "This account was removed from its organisation.",
  org_suspended: "This organisation is paused.",
  forbidden: "Only an admin can do that.",
  last_admin: "An organisation needs at least one admin.",
  taken: "Try again.",
  stale: `Your ${device}’s date is off. Set it to automatic and try again.`,
  no_portal: "That code is not on a portal page now. Start the sign-in again on the page.",
  not_portal: "That page is not the Velmura organisation portal. Do not approve it.",
  no_act: "That request was already answered.",
  not_member: "That person is not in the organisation.",
  not_yours:
    "That restore code was made for another work account. Open the work account it was made for, then enter it.",
});

type Refusal = keyof ReturnType<typeof sentencesOn>;

export function refusalSentence({ program }: AppState, code: Refusal): string {
  return sentencesOn(program.platform.device.word)[code];
}

const passing = ["stale", "taken", "orgs_closed", "org_suspended"] as const;

/** Whether the same request may work later. */
export function mayPass(app: AppState, problem: string | undefined): boolean {
  return problem === noAnswer || passing.some((code) => problem === refusalSentence(app, code));
}

/** The service's own word for why it refused; nothing when it gave no answer. */
export function refusalCode(error: unknown): string | undefined {
  return error instanceof EchoApiError ? error.code : undefined;
}

/** What the user reads of a failure. To whoever asked for something else than a member usually does, `no_code` means `noCode`. */
export function whyNot(
  app: AppState,
  error: unknown,
  { noCode = "no_code" }: { noCode?: Refusal } = {},
): string {
  const texts = sentencesOn(app.program.platform.device.word);
  return refusalText(app, error, { ...texts, no_code: texts[noCode] }, () => noAnswer);
}
