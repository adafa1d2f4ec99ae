/*
 * Lets somebody look at a paid community and buy a place in it. While the sheet is open, the
 * user's membership in the app's state decides whether it says that they are waiting or offers the
 * plans. Paying first asks whether the user has a place already, then whether paid communities are
 * open and the balance is enough, and only then joins with the chosen plan. How it ended goes
 * through the sheet's close back to payToJoin, which confirms a payment.
 */
import { useId, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { CommunityInfo, type PaidPlan, paidPlans } from "#records/zidure/communities/community-info.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4PrimaryButton } from "../../elements/forms/v4-buttons.tsx";
import { topicIcon } from "../../elements/topics/topic-icons.ts";
import { noAnswer } from "../../service/refusal-texts.ts";
import { openWallet } from "../../wallet/open-wallet.ts";
import { CommunityAvatar } from "../elements/community-avatar.tsx";
import styles from "./pay-to-join.module.css";
import { membersOf } from "./wording.ts";

interface PreviewProps {
  info: CommunityInfo;
  /** The link by which the community was found. */
  invite: string;
}

/** How the page for paying ended: the user has paid, or had their place there already. */
type Outcome = "paid" | "back";

/**
 * These follow the amount, so a monthly price of 30 reads "30 Velm a month".
 */
const periods = { once: "once, for good", month: "a month", year: "a year" } as const;

/** Shows a paid community to those who don't belong to it yet, and lets them pay. */
export async function payToJoin(here: Place, info: CommunityInfo, invite: string): Promise<void> {
  const outcome = await showVelmuraSheet<PreviewProps, Outcome>(here, Preview, { info, invite });
  // The place may be gone by the time the sheet closes. "back" gets no message, since nobody has
  // to let that user in.
  if (outcome === "paid" && !here.gone)
    showVelmuraSnack(here, "Paid — you will be let in in a moment.", { kind: "success" });
}

function Preview({ info, invite, close }: PreviewProps & PageProps<Outcome>) {
  const lang = useLang();
  // Undefined for somebody who was never there. Any state but "paid" and "requested" leads to the
  // plans, so a former member can pay again.
  const state = useApp(({ zidure }) => zidure.communities.memberships.mine.get(info.id)?.state);
  return (
    <div className={styles.preview} data-testid="v4-pay-sheet">
      <header className={styles.head}>
        <CommunityAvatar info={info} size={56} />
        <span className={styles.names}>
          <Text verbatim as="h2">
            {info.title}
          </Text>
          <Text verbatim className={styles.quiet}>
            {CommunityInfo.display(info)}
          </Text>
        </span>
      </header>
      {info.blurb && (
        <Text verbatim as="p" className={styles.written}>
          {info.blurb}
        </Text>
      )}
      <div className={styles.pills}>
        <Pill icon="groups">{membersOf(lang, info)}</Pill>
        <Pill icon="lock">{lang.tx("Members only")}</Pill>
        {info.adult && <Pill icon="noAdultContent">18+</Pill>}
        {info.topics
          .flatMap((code) => EchoTopics.byCode(code) ?? [])
          .map((topic) => (
            <Pill key={topic.code} icon={topicIcon(topic)}>
              {lang.tx(topic.label)}
            </Pill>
          ))}
      </div>
      {info.rules && (
        <>
          <Text as="h3">Rules</Text>
          <Text verbatim as="p" className={styles.written}>
            {info.rules}
          </Text>
        </>
      )}
      {state === "paid" || state === "requested" ? (
        <Waiting state={state} />
      ) : (
        <Payment info={info} invite={invite} onDone={close} />
      )}
      <Text as="p" className={styles.foot}>
        You join as a wave-mark: a name that exists only in this community. Nobody there learns who you are.
      </Text>
    </div>
  );
}

/**
 * Shows its text as it stands, so callers translate it first.
 */
function Pill({ icon, children }: { icon: IconName; children: string }) {
  return (
    <span className={styles.pill}>
      <Icon name={icon} size={15} />
      <Text verbatim>{children}</Text>
    </span>
  );
}

const waiting: Record<"paid" | "requested", Words> = {
  paid: "Paid. You are let in as soon as a Conductor's device is online. If nobody lets you in within 72 hours, your Velm come back.",
  requested: "Requested. A Conductor will look at it.",
};

function Waiting({ state }: { state: "paid" | "requested" }) {
  return (
    <div className={styles.waiting} role="status">
      <Icon name="hourglassTop" />
      <Text {...worded(waiting[state])} as="p" />
    </div>
  );
}

function Payment({ info, invite, onDone }: PreviewProps & { onDone: (outcome: Outcome) => void }) {
  const here = usePlace();
  const lang = useLang();
  const group = useId();
  const balance = useApp(({ zidure }) => zidure.wallet.balance);
  // A plan without a price isn't offered, while a price of 0 would still count as one.
  const offered = paidPlans.filter((plan) => info.prices[plan] !== undefined);
  // Chosen beforehand is the month, else the year, else paying once: with prices for a year and
  // for once, it is the year. Without an offer it stays undefined, and the button does nothing.
  const [plan, setPlan] = useState<PaidPlan | undefined>(
    (["month", "year", "once"] as const).find((one) => offered.includes(one)),
  );
  const price = plan && info.prices[plan];
  const pay = useAction(async () => {
    const { communities, wallet } = here.app.zidure;
    if (!plan || price === undefined) return;
    // Asked before any coins are spent: whoever turns out to be in already leaves with "back" and
    // doesn't join a second time.
    const { error, isIn } = await communities.joining.comeBack(info);
    // The sheet may have been closed during the wait. The same check follows the later waits, so
    // that nothing is shown or closed in a place that is gone.
    if (here.gone) return;
    if (isIn) return onDone("back");
    if (error) return showVelmuraSnack(here, error, { kind: "error" });
    // The window may have been offline when this was asked.
    if (!wallet.paidOpen) await wallet.loadVelmInfo();
    if (here.gone) return;
    if (!wallet.paidOpen) {
      // Loaded info means that the service has answered and paying is closed. Without it, there
      // was no answer to go by.
      const why = wallet.velmInfo ? "Paid communities are not open yet." : noAnswer;
      return showVelmuraSnack(here, why, { kind: "error" });
    }
    // Reads the wallet again, as the balance may have changed during the waits. With a price of
    // 30, a balance of 30 goes on to join and 29 leads to the wallet. The sheet isn't closed here,
    // so the user can come back and pay.
    if (wallet.balance < price) return openWallet(here);
    const refusal = await communities.joining.join(info, { plan, invite });
    if (here.gone) return;
    // A refusal leaves the sheet open with the plan still chosen, for another try.
    if (refusal) showVelmuraSnack(here, refusal, { kind: "error" });
    // Somebody whose time was over is back at once.
    else onDone(communities.memberships.readsAsMember(info.id) ? "back" : "paid");
  });
  return (
    <>
      <Text as="h3">How you pay</Text>
      <div role="radiogroup" aria-label={lang.tx("How you pay")}>
        {offered.map((one) => (
          <label key={one} className={styles.plan} data-testid={`v4-pay-plan-${one}`}>
            <input type="radio" name={group} checked={one === plan} onChange={() => setPlan(one)} />
            <SettingsRadioMark selected={one === plan} />
            <Text verbatim>{`${info.prices[one]} Velm ${lang.tx(periods[one])}`}</Text>
          </label>
        ))}
      </div>
      <Text verbatim as="p" className={styles.quiet}>
        {`${lang.tx("In your wallet")}: ${balance} Velm`}
      </Text>
      <V4PrimaryButton
        label={price === undefined ? "Join for" : ["Join for {0} Velm", price]}
        onPressed={price === undefined ? undefined : pay.run}
        busy={pay.busy}
        testId="v4-pay-join"
      />
    </>
  );
}
