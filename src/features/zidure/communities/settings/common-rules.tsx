/*
 * Offers ready-made rules as buttons and hands each tapped one to the caller through `adopt`. It
 * keeps its own list of names taken, so that a rule can be added once and then shows a check.
 */
import { useState } from "react";
import { CommunityRule } from "#records/zidure/communities/community-rule.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./settings.module.css";

interface CommonRulesProps {
  /** The names of the rules that are there already. */
  present: readonly string[];
  adopt: (rule: CommunityRule) => void;
}

/** Rules that most communities want. Several can be taken in one go. */
export function CommonRules({ present, adopt }: CommonRulesProps) {
  // `present` only gives the first value. Later taps are noted here, so the buttons don't depend
  // on the caller passing new names.
  const [taken, setTaken] = useState(present);
  return (
    <div className={styles.common}>
      <Text as="p" className={styles.note}>
        Tap a rule to add it. You can change its words after.
      </Text>
      {CommunityRule.common().map((rule, index) => {
        // The names must match exactly, capitals included, so a rule that the user has renamed is
        // offered again.
        const isThere = taken.includes(rule.name);
        return (
          <button
            key={rule.name}
            type="button"
            className={styles.preset}
            disabled={isThere}
            data-testid={`v4-preset-${index}`}
            onClick={() => {
              adopt(rule);
              setTaken((before) => [...before, rule.name]);
            }}
          >
            <span className={styles.texts}>
              <Text as="strong">{rule.name}</Text>
              <Text>{rule.body}</Text>
            </span>
            <Icon name={isThere ? "check" : "add"} label={isThere ? "Added" : undefined} />
          </button>
        );
      })}
    </div>
  );
}
