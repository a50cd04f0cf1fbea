/**
 * Gives each failed upload a code for programs and a sentence for the agent. Refusals about the
 * destination take their sentence from this table, so its keys are also the codes they may use.
 */
const DESTINATION_MESSAGES = {
  UPLOAD_NOT_CONFIGURED: "This connection has no configured file upload support.",
  UPLOAD_TOOL_NOT_ALLOWED: "That tool is not a recognized upload tool for this connection.",
  INVALID_UPLOAD_DESTINATION: "The connector returned an invalid upload destination.",
  DESTINATION_NOT_ALLOWED: "The upload destination host is not permitted for this connection.",
  DESTINATION_ADDRESS_BLOCKED: "The upload destination resolved to an address that is not allowed.",
  UPLOAD_HEADER_REJECTED: "The connector asked for upload headers that are not permitted.",
};

type DestinationCode = keyof typeof DESTINATION_MESSAGES;

/** Why a file was not uploaded, as the agent is told. */
export class UploadRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }

  toResult() {
    const { code, message } = this;
    return { ok: false, text: JSON.stringify({ ok: false, error_code: code, message }) };
  }
}

/**
 * The detail is joined on without a space, so it has to bring its own, as " Host: evil.com" does.
 */
export function refusedDestination(code: DestinationCode, detail = ""): UploadRefusal {
  return new UploadRefusal(code, DESTINATION_MESSAGES[code] + detail);
}
