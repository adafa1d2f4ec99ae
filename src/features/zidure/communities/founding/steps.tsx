/*
 * Renders the three steps of the form that founds or changes a community: its topics, its type
 * with prices where it is paid, and its name and description. The steps keep no draft themselves:
 * they show the one they get and hand partial changes up, and the next draft comes back as a prop.
 * Whether a step may be left, when something is saved and whether a name is free is decided by the
 * caller.
 */
import { type PaidPlan, paidPlans } from "#records/zidure/communities/community-info.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { Labelled } from "../../elements/forms/labelled.tsx";
import { TopicPicker } from "../../elements/topics/topic-chips.tsx";
import { HandleStatus } from "../../profiles/handle/handle-status.tsx";
import type { HandleCheck } from "../../profiles/handle/use-handle-check.ts";
import { TypeChoice } from "../elements/type-choice.tsx";
import styles from "./create-community.module.css";
import { nameIn, type TermsDraft } from "./terms-draft.ts";

interface StepProps {
  draft: TermsDraft;
  /**
   * Takes only the fields that change. The caller merges them one level deep, so a nested value
   * such as the prices has to be passed whole.
   */
  change: (changes: Partial<TermsDraft>) => void;
  /** Whether the name can be had, where that is a question. */
  check: HandleCheck | undefined;
  /**
   * False while an existing community is edited; its handle can't be changed then.
   */
  isNew: boolean;
}

/**
 * Stands in the counter, as in "2 / 3". The heading gives the same limit in words, so the two have
 * to change together.
 */
const mostTopics = 3;

/**
 * The picker hands back the whole list of codes, which replaces the former one. An empty list
 * leaves the step incomplete, so the form doesn't go on.
 */
export function TopicsStep({ draft: { topics }, change }: StepProps) {
  return (
    <>
      <Heading title="Choose topics" about="One to three. People find your community by them." />
      <TopicPicker codes={topics} onChange={(topics) => change({ topics })} testId="v4-create-topic" />
      <Text verbatim as="p" className={styles.count} data-any={topics.length > 0}>
        {`${topics.length} / ${mostTopics}`}
      </Text>
    </>
  );
}

/**
 * The switch for payment shows while paid communities are open, and also where this one is paid
 * already. If only the latter holds, the switch has no handler: the user sees that it is paid and
 * can still edit the prices, but can't turn payment off.
 */
export function TypeStep({ draft, change }: StepProps) {
  const { adult, hidden, isPaid } = draft;
  const paidOpen = useApp(({ zidure }) => zidure.wallet.paidOpen);
  return (
    <>
      <Heading title="Community type" about="Who can find it. You can change this later." />
      <TypeChoice
        hidden={hidden}
        onChange={(hidden) => change({ hidden })}
        testIds={{ open: "v4-create-open", hidden: "v4-create-isolated" }}
      />
      <hr className={styles.line} />
      <VelmuraSwitchTile
        title="18+"
        subtitle="Mature content. Only people who said they are 18 or older can join."
        value={adult}
        onChanged={(adult) => change({ adult })}
        contentPadding="8px 0"
        testId="v4-create-adult"
      />
      {(paidOpen || isPaid) && (
        <>
          <VelmuraSwitchTile
            title="Paid"
            subtitle={
              isPaid ? "Paying lets people in without your approval." : "Free: you approve each request."
            }
            value={isPaid}
            onChanged={paidOpen ? (isPaid) => change({ isPaid }) : undefined}
            contentPadding="8px 0"
            testId="v4-create-paid"
          />
          {isPaid && <Prices draft={draft} change={change} />}
        </>
      )}
    </>
  );
}

/**
 * Keyed by plan, so a plan added to the type doesn't compile until it has a name here.
 */
const priceNames: Readonly<Record<PaidPlan, string>> = {
  once: "Velm once",
  month: "Velm a month",
  year: "Velm a year",
};

/**
 * Each price stays the string that was typed, so a half-written one can stand in its field;
 * termsIn makes numbers of them later. With "30" for once and "1.5" for a month, only the 30 is
 * offered. The spread keeps the prices of the other plans when one of them changes.
 */
function Prices({ draft: { prices }, change }: Pick<StepProps, "draft" | "change">) {
  return (
    <>
      <div className={styles.prices}>
        {paidPlans.map((plan) => (
          <Labelled key={plan} label={priceNames[plan]}>
            <TextField
              name={priceNames[plan]}
              value={prices[plan]}
              onChange={(price) => change({ prices: { ...prices, [plan]: price } })}
              keyboardType="numeric"
              plain
              testId={`v4-create-${plan}`}
            />
          </Labelled>
        ))}
      </div>
      <Text as="p" className={styles.note}>
        One Velm is one rupee. Velmura sells the access and keeps your share as the community's earnings.
      </Text>
    </>
  );
}

/**
 * Only a new community has a field for its handle. What is typed there passes through nameIn, so
 * "My_Club!" becomes "my_club". A name picked from the status takes the same path as a typed one,
 * so it is checked anew as well. There is no check for a handle under which the user may have
 * founded a community already, and then no status shows. In an existing community the focus starts
 * in the title instead.
 */
export function NameStep({ draft: { blurb, handle, title }, change, check, isNew }: StepProps) {
  const rename = (handle: string) => change({ handle });
  return (
    <>
      <Heading title="Name and description" about="What people see first." />
      {isNew ? (
        <>
          <Labelled label="Community name">
            <TextField
              name="Community name"
              leading={<Text verbatim>:::</Text>}
              value={handle}
              onChange={rename}
              limit={(_, typed) => nameIn(typed)}
              plain
              autofocus
              testId="v4-create-handle"
            />
          </Labelled>
          {handle && check && <HandleStatus handle={handle} check={check} of="community" onPick={rename} />}
        </>
      ) : (
        <Text verbatim as="p" className={styles.handle}>{`:::${handle}`}</Text>
      )}
      <Labelled label="Title">
        <TextField
          name="Title"
          value={title}
          onChange={(title) => change({ title })}
          maxLength={48}
          capitalization="sentences"
          autofocus={!isNew}
          testId="v4-create-title"
        />
      </Labelled>
      <Labelled label="Description">
        <TextField
          name="Description"
          hint="What it is about"
          value={blurb}
          onChange={(blurb) => change({ blurb })}
          minLines={2}
          maxLines={4}
          maxLength={280}
          capitalization="sentences"
          testId="v4-create-blurb"
        />
      </Labelled>
      <Text as="p" className={styles.note}>
        You are the Conductor: you let people in, appoint co-Conductors, and take posts down. Members see your
        wave-mark here, never who you are.
      </Text>
    </>
  );
}

/**
 * The bar above the steps holds the h1, so a step begins with an h2.
 */
function Heading({ title, about }: { title: string; about: string }) {
  return (
    <div className={styles.heading}>
      <Text as="h2">{title}</Text>
      <Text as="p">{about}</Text>
    </div>
  );
}
