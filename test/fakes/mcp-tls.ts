import tls from "node:tls";
import { privateKeyHeader } from "../made-up-secrets";

/** A certificate for servers on this machine, and its own authority. It guards nothing. */
export const testCertificate = [
  "-----BEGIN CERTIFICATE-----",
  "MIIBeTCCAR+gAwIBAgIBATAKBggqhkjOPQQDAjAdMRswGQYDVQQDDBJWYW50b3Ig",
  "dGVzdCBzZXJ2ZXIwIBcNMjAwMTAxMDAwMDAwWhgPMjEyMDAxMDEwMDAwMDBaMB0x",
  "GzAZBgNVBAMMElZhbnRvciB0ZXN0IHNlcnZlcjBZMBMGByqGSM49AgEGCCqGSM49",
  "AwEHA0IABBU5XozUBPwrSdaynaxO+A06rzkbU+NtGyUcHdO2LzkOFIFlDDManOmA",
  "0IgRjrBuMPFfltMBFEISv2tNRlqc4eyjTjBMMBoGA1UdEQQTMBGCCWxvY2FsaG9z",
  "dIcEfwAAATAPBgNVHRMBAf8EBTADAQH/MB0GA1UdDgQWBBSLjljE7v8HZOEZc/u+",
  "8h1hfZzN3TAKBggqhkjOPQQDAgNIADBFAiEA6eFuRHPkLeoDLCASQBdX8Dvvii0p",
  "ikzKJI0BhuU3Ez4CIDVOzjejTRBpy2zhU/SYcsc0Q8i4g94uXiWYn1iKdZJ4",
  "-----END CERTIFICATE-----\n",
].join("\n");

export const testKey = [
  privateKeyHeader("EC "),
  "MHcCAQEEIBBTO9Fz57z4/lw3bUyrL3s4aE1yM8tyn67OlN2Dmhy5oAoGCCqGSM49",
  "AwEHoUQDQgAEFTlejNQE/CtJ1rKdrE74DTqvORtT420bJRwd07YvOQ4UgWUMMxqc",
  "6YDQiBGOsG4w8V+W0wEUQhK/a01GWpzh7A==",
  privateKeyHeader("EC ").replace("BEGIN", "END"),
].join("\n");

/**
 * Makes this process accept it. A program of its own gets it in a file that NODE_EXTRA_CA_CERTS
 * names.
 */
export function trustTestCertificate(): void {
  const { createSecureContext } = tls;
  tls.createSecureContext = (options) => {
    const context = createSecureContext(options);
    context.context.addCACert(testCertificate);
    return context;
  };
}
