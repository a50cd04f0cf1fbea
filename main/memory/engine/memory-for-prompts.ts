import { isSignedIn } from "../../../common/account";
import type { MemoryContext } from "../../../common/jobs";
import type { Account } from "../../account/account";
import type { AgentHostInputs, SuppliedMemory } from "../../agent/turns/agent-host-inputs";
import { memoryRetrievalRelevant, memoryTokenBudget } from "./memory-relevance";
import { estimateMemoryTokens, selectMemory } from "./memory-selection";
import { createPatience } from "./patience";

interface PromptMemoryInput {
  /** The user lets memory go to model providers. */
  isAllowed(): Promise<boolean>;
  /** The name under which the hosted memory knows a project. */
  projectKey(projectId: string): Promise<string | undefined>;
  account(): Pick<Account, "status" | "searchProjectMemory">;
}

type MemoryPreamble = NonNullable<AgentHostInputs["memoryPreamble"]>;

const QUERY_LENGTH = 512;
/** The user's message waits for it, and is worth more than what memory may add. */
const HOSTED_WAIT_MS = 1500;

/** Puts what the project's hosted memory knows in front of prompts that call for it. */
export function createMemoryForPrompts(input: PromptMemoryInput): MemoryPreamble {
  const inTime = createPatience(HOSTED_WAIT_MS);

  async function askHosted(
    project: string,
    { text, safeguard, conversationHasHistory }: Parameters<MemoryPreamble>[0],
  ): Promise<SuppliedMemory> {
    const account = input.account();
    if (!isSignedIn(await account.status())) {
      return unavailable("Sign in to Vantor to use hosted Memory for agents.");
    }
    // A user who sends protected text all the same has allowed it for the agent alone.
    if (safeguard.protectedMaterial) return notUsed();
    if (!memoryRetrievalRelevant(text, conversationHasHistory)) return notUsed();

    const tokenBudget = memoryTokenBudget(text);
    try {
      const found = await account.searchProjectMemory(text.slice(0, QUERY_LENGTH), project);
      const { preamble, items, rejected } = selectMemory(found, project, tokenBudget);
      return report(preamble, {
        status: items.length > 0 ? "supplied" : "empty",
        estimatedTokens: estimateMemoryTokens(preamble),
        tokenBudget,
        candidatesFound: found.length,
        items,
        rejected,
      });
    } catch (error) {
      return unavailable((error as Error).message.trim(), tokenBudget);
    }
  }

  return async function memoryPreamble(request) {
    const { text, projectId } = request;
    if (text === "" || !projectId || !(await input.isAllowed())) return notUsed();
    const project = await input.projectKey(projectId);
    if (!project) return notUsed();
    return inTime(askHosted(project, request), () =>
      unavailable("Hosted Memory did not answer in time.", memoryTokenBudget(text)),
    );
  };
}

const notUsed = () => report("", { status: "not_used" });

const unavailable = (failure: string, tokenBudget = 0) =>
  report("", { status: "unavailable", failure, tokenBudget });

function report(
  preamble: string,
  known: Pick<MemoryContext, "status"> & Partial<MemoryContext>,
): SuppliedMemory {
  const nothing = {
    estimatedTokens: 0,
    tokenBudget: 0,
    candidatesFound: 0,
    items: [],
    rejected: {},
    failure: "",
  };
  return { preamble, memoryContext: { ...nothing, ...known } };
}
