import { ToolRefusal } from "./changing-tool";

const EXTERNAL_WRITE_MESSAGES = {
  USER_DECLINED: "The user declined this request.",
  APPROVAL_TIMED_OUT:
    "The approval request ended without an answer. This is not a refusal; ask again if the file is still wanted.",
  POLICY_BLOCKED:
    "Vantor policy for creating files outside the project is set to Block. The user was not asked.",
  PATH_NOT_ALLOWED: "Vantor does not allow files at this location. The user was not asked.",
  SAFE_GUARD_BLOCKED:
    "Dozo Zodod blocked this file because its path or content looks protected. The user was not asked.",
  DESTINATION_EXISTS:
    "A file or folder already exists at the destination. This tool only creates new files and never overwrites.",
  PARENT_MISSING:
    "A parent folder does not exist. Set create_parents to true to create up to three missing levels.",
  UNSUPPORTED_OPERATION:
    "This operation is not supported: only UTF-8 text files that are not scripts, with lines of at most 2048 bytes, can be created.",
  WRITE_FAILED: "The request could not be completed.",
};

/** With the code's usual message when it needs none of its own. */
export function externalRefusal(
  code: keyof typeof EXTERNAL_WRITE_MESSAGES,
  message = EXTERNAL_WRITE_MESSAGES[code],
) {
  return new ToolRefusal(code, message);
}

/** The agent has asked for something that makes no sense. */
export function badArgument(message: string) {
  return new ToolRefusal("INVALID_ARGUMENT", message);
}

/** The standard message of a missing folder, with what is missing. */
export function missingParents(names: readonly string[]) {
  const message = `${EXTERNAL_WRITE_MESSAGES.PARENT_MISSING} Missing: ${names.join("/")}`;
  return externalRefusal("PARENT_MISSING", message);
}
