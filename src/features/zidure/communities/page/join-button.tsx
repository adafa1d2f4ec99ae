/*
 * Offers the one step that fits how the user stands to a community: join it, wait or take the
 * request back, or leave it. `JoinButton` picks by the membership in the view, and the chosen
 * button runs its own course of question, call and told outcome. Joining either ends in a request
 * or code sent to the community, or goes over to the payment.
 */
import { useRef } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { velmuraConfirm, velmuraDialog } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { useFresh } from "../../elements/pages/use-fresh.ts";
import { v4JoinAllowed } from "../elements/join-allowed.ts";
import { requestedText } from "../elements/join-pill.tsx";
import styles from "./community-page.module.css";
import { payToJoin } from "./pay-to-join.tsx";
import type { CommunityView } from "./use-community.ts";

interface JoinButtonProps {
  info: CommunityInfo;
  /**
   * Empty when no code or link led here.
   */
  invite: string;
  /** What the code by which it was found gives; 0 for no end. */
  codeDays: number | undefined;
  view: CommunityView;
}

/** Joins a community, takes that wish back, or leaves it. */
export function JoinButton(props: JoinButtonProps) {
  // Reading comes first, so whoever can read gets the pill whatever the state says. Whoever waits
  // comes next. All others fall through to Join, among them somebody whose membership is still
  // known but no longer lets them read.
  const { mine, reads } = props.view;
  if (reads && mine) return <JoinedPill mine={mine} reload={props.view.reload} />;
  if (mine?.state === "requested" || mine?.state === "paid") return <Pending mine={mine} />;
  return <Join {...props} />;
}

function Join({ info, invite, codeDays }: JoinButtonProps) {
  const here = usePlace();
  const join = useAction(async () => {
    const how = { invite, codeDays };
    // Has to come before both ways in: if it doesn't give its consent, nothing is sent and nothing
    // is paid.
    if (!(await v4JoinAllowed(here, info, how))) return;
    // A code takes the place of the payment. The comparison is with undefined because 0 is a valid
    // number of days: a code with 30 or with 0 goes on to `join`, and a paid community without one
    // goes to `payToJoin`.
    if (CommunityInfo.isPaid(info) && codeDays === undefined) return payToJoin(here, info, invite);
    const refusal = await here.app.zidure.communities.joining.join(info, how);
    // Somebody whose time was over is back at once.
    const waits = !here.app.zidure.communities.memberships.readsAsMember(info.id);
    // `waits` is read after the join has finished, since joining is what may have let the user in.
    // The sentence about the Conductor's device is for a code whose holder can't read yet;
    // otherwise the text for a request is used. A refusal is handed over along with it.
    tellOutcome(
      here,
      refusal,
      codeDays !== undefined && waits
        ? "You are in as soon as a Conductor's device is online."
        : requestedText(here.app, info.id),
    );
  });
  return <V4CapsuleButton label="Join" filled busy={join.busy} onPressed={join.run} testId="v4-c-join" />;
}

function Pending({ mine }: { mine: Membership }) {
  const here = usePlace();
  // Nobody tells them that they are in.
  useFresh(() => here.app.zidure.communities.reading.refreshCommunity(mine.id));
  // Asks first, and a dialog that isn't confirmed changes nothing. The membership stays as it was,
  // and the button with it.
  const withdraw = useAction(async () => {
    const confirmed = await velmuraConfirm(here, {
      icon: "hourglassTop",
      title: "Cancel your request?",
      body: [
        "Your request to join :::{0} is taken back, and its Conductors no longer see it. You can ask again later.",
        mine.info.handle,
      ],
      confirmLabel: "Cancel request",
      cancelLabel: "Keep it",
      danger: true,
    });
    if (!confirmed) return;
    const refusal = await here.app.zidure.communities.joining.withdrawRequest(mine.id);
    tellOutcome(here, refusal, "Request cancelled");
  });
  // A request can be withdrawn, but what is paid can't be taken back here, so that button does
  // nothing when pressed. A code also leads to the state "paid", though no money has passed; the
  // plan "code" therefore reads "Joining" and other plans "Paid".
  const isPaid = mine.state === "paid";
  return (
    <V4CapsuleButton
      label={!isPaid ? "Requested" : mine.plan === "code" ? "Joining" : "Paid"}
      onPressed={isPaid ? undefined : withdraw.run}
      busy={withdraw.busy}
      testId="v4-c-requested"
    />
  );
}

/**
 * Leaving is an action apart from opening the menu, so the pill shows itself busy during the
 * leaving and not for as long as the menu is open.
 */
function JoinedPill({ mine, reload }: { mine: Membership; reload: () => void }) {
  const here = usePlace();
  const menu = useMenu();
  // The menu is placed by this element.
  const pill = useRef<HTMLSpanElement>(null);
  const leave = useAction(async () => {
    await leaveCommunity(here, mine);
    // `leaveCommunity` doesn't say how it ended, so the page is loaded again after a cancel as
    // well. If the page itself has gone meanwhile, nothing is left to reload.
    if (!here.gone) reload();
  });
  const { run } = useAction(async () => {
    if (!pill.current) return;
    const entries = [
      v4MenuItem("leave", "logout", "Leave Community", { danger: true, testId: "v4-c-leave" }),
    ];
    const chosen = await menu(pill.current, { name: "Joined", entries });
    // The menu has a single entry, so any choice means leaving.
    if (chosen && !here.gone) await leave.run();
  });
  return (
    <span ref={pill} className={styles.joined}>
      <V4CapsuleButton
        label="Joined"
        icon="expandMore"
        busy={leave.busy}
        testId="v4-c-joined"
        onPressed={run}
      />
    </span>
  );
}

async function leaveCommunity(here: Place, { id, info }: Membership): Promise<void> {
  const name = CommunityInfo.display(info);
  // Asks two things at once: whether to leave, and what becomes of the posts. The sentence about
  // paying again appears for a paid community alone, where leaving costs something.
  const choice = await velmuraDialog<"keep" | "delete" | "cancel">(here, {
    icon: "logout",
    danger: true,
    title: ["Leave {0}?", name],
    body: (
      <>
        {CommunityInfo.isPaid(info) && (
          <Text as="p">To come back, you would have to pay the full price.</Text>
        )}
        <Text as="p">Keep your posts there, or delete them?</Text>
      </>
    ),
    actions: [
      { label: "Cancel", answer: "cancel" },
      { label: "Delete my posts", answer: "delete" },
      { label: "Keep them", answer: "keep", kind: "danger" },
    ],
  });
  // A dialog closed without an answer counts as a cancel.
  if (!choice || choice === "cancel") return;
  const { joining } = here.app.zidure.communities;
  // Just "keep" and "delete" get this far, so anything but "delete" leaves the posts where they
  // are.
  const refusal = await joining.leave(id, { deletePosts: choice === "delete" });
  tellOutcome(here, refusal, ["You left {0}", name]);
}
