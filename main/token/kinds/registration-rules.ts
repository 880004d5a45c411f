/*
 * Decides whether a registration step may run on a component, judging by the status of its
 * installation. A constant table holds the permitted options and one text for each pair of
 * component and status. findRefusal looks up the pair and gives nothing when the option is listed,
 * and the translated text otherwise. An unknown status is turned away before the lookup, with a
 * message that isn't translated.
 */
import { TokenRegStatus } from '../../../common/enums';
import type { TextKey } from '../../../common/text-key';
import type { RegistrationOption } from '../../../common/token-results';
import { t } from '../../locales';

/** What may happen to a component in one status, and the text that refuses everything else. */
interface Rule {
  allows: readonly RegistrationOption[];
  refusal: TextKey;
}

type Component = 'hvl-provider' | 'hvl-token' | 'qre-provider' | 'qre-token';
/**
 * Leaves out UNKNOWN, so the compiler demands a rule for each other status of each component, and
 * a new status can't be added without one.
 */
type Known = Exclude<TokenRegStatus, TokenRegStatus.UNKNOWN>;

/**
 * A refusal describes the status and not the option that was asked for: 'register' and
 * 'unregister' get the same text at an outdated 'hvl-provider'.
 */
const RULES: Record<Component, Record<Known, Rule>> = {
  'hvl-provider': {
    NOT_INSTALLED: { allows: ['register'], refusal: 'error.hvl-provider-not-installed' },
    INSTALLED_LATEST: { allows: ['unregister'], refusal: 'error.hvl-provider-already-installed-latest' },
    INSTALLED_OUTDATED: { allows: ['upgrade'], refusal: 'error.hvl-provider-already-installed-outdated' },
    OUTDATED_REQ_CLEAN: { allows: ['remove_install'], refusal: 'error.hvl-provider-requires-cleaning' },
  },
  'hvl-token': {
    NOT_INSTALLED: { allows: ['register'], refusal: 'error.hvl-token-not-installed' },
    INSTALLED_LATEST: { allows: ['unregister'], refusal: 'error.hvl-token-already-installed-latest' },
    INSTALLED_OUTDATED: {
      allows: ['unregister', 'upgrade', 'remove_install'],
      refusal: 'error.hvl-token-already-installed-outdated',
    },
    OUTDATED_REQ_CLEAN: { allows: ['remove_install'], refusal: 'error.hvl-provider-requires-cleaning' },
  },
  'qre-provider': {
    NOT_INSTALLED: { allows: ['register'], refusal: 'error.qre-provider-not-installed' },
    INSTALLED_LATEST: { allows: ['unregister'], refusal: 'error.qre-provider-already-installed-latest' },
    INSTALLED_OUTDATED: { allows: ['upgrade'], refusal: 'error.qre-provider-already-installed-outdated' },
    OUTDATED_REQ_CLEAN: { allows: ['remove_install'], refusal: 'error.qre-provider-requires-cleaning' },
  },
  'qre-token': {
    NOT_INSTALLED: { allows: ['register'], refusal: 'error.qre-token-not-installed' },
    INSTALLED_LATEST: { allows: ['unregister'], refusal: 'error.qre-token-already-installed-latest' },
    INSTALLED_OUTDATED: {
      allows: ['unregister', 'upgrade', 'remove_install'],
      refusal: 'error.qre-token-already-installed-outdated',
    },
    OUTDATED_REQ_CLEAN: { allows: ['remove_install'], refusal: 'error.qre-provider-requires-cleaning' },
  },
};

/** The text that refuses the operation in this status, or nothing. */
export function findRefusal(
  component: Component,
  status: TokenRegStatus,
  option: RegistrationOption,
): string | undefined {
  if (status === TokenRegStatus.UNKNOWN) return `Unknown registration status=${status}`;
  // The check above narrowed the status to Known; the table has no entry for UNKNOWN.
  const { allows, refusal } = RULES[component][status];
  // At INSTALLED_OUTDATED, 'unregister' is refused for 'hvl-provider', which allows just
  // 'upgrade', but passes for 'hvl-token', which lists it.
  return allows.includes(option) ? undefined : t(refusal);
}
