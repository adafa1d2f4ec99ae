/*
 * Shows two cards as one radio group, one for an open community and one for a hidden one. It keeps
 * no choice of its own: the selected card follows the prop, and a tap only reports the wanted
 * value, which the caller has to pass back.
 */
import { useId } from "react";
import { useLang } from "#ui/language/lang-scope.tsx";
import { CommunityTypeCard } from "./type-card.tsx";

interface TypeChoiceProps {
  /** Exclusive. */
  hidden: boolean;
  onChange: (hidden: boolean) => void;
  testIds: { open: string; hidden: string };
}

/** Who can find and read a community. */
export function TypeChoice({ hidden, onChange, testIds }: TypeChoiceProps) {
  const lang = useLang();
  // An id for each instance keeps the radio inputs of two such groups on one page from excluding
  // each other.
  const group = useId();
  return (
    <div role="radiogroup" aria-label={lang.tx("Community type")}>
      <CommunityTypeCard
        group={group}
        selected={!hidden}
        title="Open to all"
        text="Public: anyone can find it and read its posts. Taking part (posting, replying) needs your approval."
        onTap={() => onChange(false)}
        testId={testIds.open}
      />
      <CommunityTypeCard
        group={group}
        selected={hidden}
        title="Exclusive"
        text="Invite only: found through your invite link or QR, and its posts are sealed for members alone."
        onTap={() => onChange(true)}
        testId={testIds.hidden}
      />
    </div>
  );
}
