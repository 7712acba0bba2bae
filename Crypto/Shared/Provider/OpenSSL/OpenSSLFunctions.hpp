// The table of OpenSSL's functions. The headers give the types only: the client never links the library.
//
// Call nothing but the table, and no macro of the headers that hides a function (sk_X509_num, OPENSSL_free, ...).
// Node.js exports an OpenSSL of its own, to which such a call would bind in silence.
#pragma once

#ifndef OPENSSL_SUPPRESS_DEPRECATED
#define OPENSSL_SUPPRESS_DEPRECATED
#endif

#include <openssl/conf.h>
#include <openssl/decoder.h>
#include <openssl/encoder.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/trace.h>
#include <openssl/x509v3.h>

// The functions of older libraries that the headers of 3.x have dropped or turned into macros.
#undef SSL_library_init
#undef SSL_load_error_strings
#undef SSLeay
#undef SSLv23_method
#undef EVP_CIPHER_CTX_init
#undef EVP_CIPHER_CTX_cleanup
#undef CRYPTO_num_locks
#undef CRYPTO_get_locking_callback
#undef CRYPTO_set_locking_callback
#undef CRYPTO_set_id_callback
#undef RAND_cleanup

extern "C" {
using OpenSSLLockingCallback = void(int mode, int index, const char* file, int line);

int SSL_library_init();
void SSL_load_error_strings();
unsigned long SSLeay();
int FIPS_mode_set(int on);
int FIPS_mode();
const SSL_METHOD* SSLv23_method();
void EVP_CIPHER_CTX_init(EVP_CIPHER_CTX* context);
int EVP_CIPHER_CTX_cleanup(EVP_CIPHER_CTX* context);
int CRYPTO_num_locks();
OpenSSLLockingCallback* CRYPTO_get_locking_callback();
void CRYPTO_set_locking_callback(OpenSSLLockingCallback* callback);
void CRYPTO_set_id_callback(unsigned long (*callback)());
void RAND_cleanup();
}

// clang-format off
/// ENTRY(name, the levels that require it); RENAMED adds an older name and the levels that require that.
#define CRYPTO_OPENSSL_FUNCTIONS(ENTRY, RENAMED) \
    /* Looked up one by one while the library starts */ \
    ENTRY(OSSL_LIB_CTX_new, BY_HAND) \
    ENTRY(OSSL_LIB_CTX_free, BY_HAND) \
    ENTRY(OPENSSL_init_ssl, BY_HAND) \
    ENTRY(SSL_library_init, BY_HAND) \
    ENTRY(SSL_load_error_strings, BY_HAND) \
    ENTRY(OpenSSL_version_num, BY_HAND) \
    ENTRY(SSLeay, BY_HAND) \
    ENTRY(FIPS_mode_set, BY_HAND) \
    ENTRY(FIPS_mode, BY_HAND) \
    /* 3.x */ \
    ENTRY(SSL_CTX_new_ex, SINCE_3) \
    RENAMED(SSL_get1_peer_certificate, SINCE_3, SSL_get_peer_certificate, BEFORE_3) \
    ENTRY(SSL_group_to_name, SINCE_3) \
    ENTRY(SSL_load_client_CA_file_ex, SINCE_3) \
    ENTRY(BIO_new_ex, SINCE_3) \
    ENTRY(ERR_get_error_all, SINCE_3) \
    ENTRY(EVP_MD_fetch, SINCE_3) \
    ENTRY(EVP_MD_free, SINCE_3) \
    RENAMED(EVP_MD_get_type, SINCE_3, EVP_MD_type, BEFORE_3) \
    RENAMED(EVP_MD_get_size, SINCE_3, EVP_MD_size, BEFORE_3) \
    ENTRY(EVP_MD_get0_provider, SINCE_3) \
    RENAMED(EVP_MD_CTX_get0_md, SINCE_3, EVP_MD_CTX_md, BEFORE_3) \
    ENTRY(EVP_PKEY_Q_keygen, SINCE_3) \
    RENAMED(EVP_PKEY_get_id, SINCE_3, EVP_PKEY_id, BEFORE_3) \
    RENAMED(EVP_PKEY_get_bits, SINCE_3, EVP_PKEY_bits, BEFORE_3) \
    RENAMED(EVP_PKEY_get_size, SINCE_3, EVP_PKEY_size, BEFORE_3) \
    ENTRY(EVP_PKEY_encrypt_init, SINCE_3) \
    ENTRY(EVP_PKEY_encrypt, SINCE_3) \
    ENTRY(EVP_PKEY_decrypt_init, SINCE_3) \
    ENTRY(EVP_PKEY_decrypt, SINCE_3) \
    ENTRY(EVP_PKEY_CTX_new_from_name, SINCE_3) \
    ENTRY(EVP_PKEY_CTX_new_from_pkey, SINCE_3) \
    ENTRY(EVP_PKEY_CTX_set_rsa_padding, SINCE_3) \
    ENTRY(EVP_PKEY_get_utf8_string_param, SINCE_3) \
    ENTRY(OSSL_ENCODER_CTX_new_for_pkey, SINCE_3) \
    ENTRY(OSSL_DECODER_CTX_new_for_pkey, SINCE_3) \
    ENTRY(OSSL_ENCODER_CTX_get_num_encoders, SINCE_3) \
    ENTRY(OSSL_ENCODER_CTX_free, SINCE_3) \
    ENTRY(OSSL_ENCODER_to_bio, SINCE_3) \
    ENTRY(OSSL_DECODER_from_bio, SINCE_3) \
    ENTRY(CONF_modules_load_file_ex, SINCE_3) \
    ENTRY(OSSL_LIB_CTX_load_config, SINCE_3) \
    ENTRY(OSSL_LIB_CTX_set0_default, SINCE_3) \
    ENTRY(OSSL_PROVIDER_load, SINCE_3) \
    ENTRY(OSSL_PROVIDER_unload, SINCE_3) \
    ENTRY(OSSL_PROVIDER_do_all, SINCE_3) \
    ENTRY(OSSL_PROVIDER_get0_name, SINCE_3) \
    ENTRY(OSSL_PROVIDER_get_params, SINCE_3) \
    ENTRY(EVP_default_properties_enable_fips, SINCE_3) \
    ENTRY(OSSL_trace_set_callback, SINCE_3) \
    ENTRY(X509_new_ex, SINCE_3) \
    ENTRY(X509_STORE_CTX_new_ex, SINCE_3) \
    ENTRY(RAND_bytes_ex, SINCE_3) \
    ENTRY(EVP_KDF_fetch, SINCE_3) \
    ENTRY(EVP_KDF_CTX_new, SINCE_3) \
    ENTRY(EVP_KDF_derive, SINCE_3) \
    ENTRY(EVP_KDF_CTX_free, SINCE_3) \
    ENTRY(EVP_KDF_free, SINCE_3) \
    ENTRY(PEM_X509_INFO_read_bio_ex, SINCE_3) \
    ENTRY(PEM_read_bio_PrivateKey_ex, SINCE_3) \
    ENTRY(PEM_read_bio_PUBKEY_ex, SINCE_3) \
    ENTRY(PEM_write_bio_PrivateKey_ex, SINCE_3) \
    ENTRY(PEM_write_bio_PUBKEY_ex, SINCE_3) \
    ENTRY(PKCS12_init_ex, SINCE_3) \
    ENTRY(EVP_CIPHER_fetch, SINCE_3) \
    ENTRY(EVP_CIPHER_free, SINCE_3) \
    RENAMED(EVP_CIPHER_CTX_get0_cipher, SINCE_3, EVP_CIPHER_CTX_cipher, ONLY_1_1) \
    RENAMED(EVP_CIPHER_get_block_size, SINCE_3, EVP_CIPHER_block_size, ONLY_1_1) \
    RENAMED(EVP_CIPHER_get_key_length, SINCE_3, EVP_CIPHER_key_length, ONLY_1_1) \
    RENAMED(EVP_CIPHER_get_iv_length, SINCE_3, EVP_CIPHER_iv_length, ONLY_1_1) \
    /* Before 3.x */ \
    ENTRY(EVP_PBE_cleanup, BEFORE_3) \
    ENTRY(EVP_PKEY_assign, BEFORE_3) \
    ENTRY(ERR_get_error_line_data, BEFORE_3) \
    ENTRY(RSA_free, BEFORE_3) \
    ENTRY(RSA_generate_key, BEFORE_3) \
    ENTRY(RSA_public_encrypt, BEFORE_3) \
    ENTRY(RSA_private_decrypt, BEFORE_3) \
    ENTRY(PEM_read_bio_RSAPublicKey, BEFORE_3) \
    ENTRY(PEM_write_bio_RSAPrivateKey, BEFORE_3) \
    ENTRY(PEM_write_bio_RSAPublicKey, BEFORE_3) \
    ENTRY(EC_KEY_free, BEFORE_3) \
    ENTRY(PEM_write_bio_ECPrivateKey, BEFORE_3) \
    ENTRY(EC_KEY_get0_group, BEFORE_3) \
    ENTRY(EVP_PKEY_set1_RSA, BEFORE_3) \
    ENTRY(EVP_PKEY_get1_RSA, BEFORE_3) \
    ENTRY(EVP_PKEY_get1_EC_KEY, BEFORE_3) \
    /* 1.1.1 and later */ \
    ENTRY(SSL_CTX_set_keylog_callback, SINCE_1_1_1) \
    ENTRY(SSL_CTX_set_num_tickets, SINCE_1_1_1) \
    ENTRY(EVP_DigestVerify, SINCE_1_1_1) \
    ENTRY(EVP_DigestSign, SINCE_1_1_1) \
    ENTRY(EVP_aria_256_cbc, SINCE_1_1_1) \
    ENTRY(EVP_aria_256_gcm, SINCE_1_1_1) \
    ENTRY(EVP_aria_256_ctr, SINCE_1_1_1) \
    ENTRY(EVP_sha3_256, SINCE_1_1_1) \
    ENTRY(EVP_sha3_384, SINCE_1_1_1) \
    ENTRY(EVP_sha3_512, SINCE_1_1_1) \
    ENTRY(SSL_get_signature_type_nid, SINCE_1_1_1) \
    ENTRY(SSL_get_peer_signature_type_nid, SINCE_1_1_1) \
    /* 1.1.0 and later */ \
    ENTRY(CONF_get1_default_config_file, SINCE_1_1) \
    ENTRY(CRYPTO_free, SINCE_1_1) \
    ENTRY(TLS_method, SINCE_1_1) \
    RENAMED(OpenSSL_version, SINCE_1_1, SSLeay_version, BEFORE_1_1) \
    ENTRY(SSL_CTX_set_options, SINCE_1_1) \
    ENTRY(SSL_get0_verified_chain, SINCE_1_1) \
    ENTRY(X509_up_ref, SINCE_1_1) \
    ENTRY(X509_get0_notBefore, SINCE_1_1) \
    ENTRY(X509_get0_notAfter, SINCE_1_1) \
    ENTRY(X509_set1_notBefore, SINCE_1_1) \
    ENTRY(X509_set1_notAfter, SINCE_1_1) \
    RENAMED(X509_STORE_CTX_get_by_subject, SINCE_1_1, X509_STORE_get_by_subject, BEFORE_1_1) \
    ENTRY(X509_OBJECT_new, SINCE_1_1) \
    ENTRY(X509_OBJECT_get0_X509, SINCE_1_1) \
    ENTRY(X509_OBJECT_free, SINCE_1_1) \
    RENAMED(EVP_MD_CTX_new, SINCE_1_1, EVP_MD_CTX_create, BEFORE_1_1) \
    RENAMED(EVP_MD_CTX_free, SINCE_1_1, EVP_MD_CTX_destroy, BEFORE_1_1) \
    ENTRY(EVP_CIPHER_CTX_reset, SINCE_1_1) \
    ENTRY(EVP_CIPHER_CTX_new, SINCE_1_1) \
    ENTRY(EVP_CIPHER_CTX_free, SINCE_1_1) \
    RENAMED(OPENSSL_sk_new_null, SINCE_1_1, sk_new_null, BEFORE_1_1) \
    RENAMED(OPENSSL_sk_free, SINCE_1_1, sk_free, BEFORE_1_1) \
    RENAMED(OPENSSL_sk_pop_free, SINCE_1_1, sk_pop_free, BEFORE_1_1) \
    RENAMED(OPENSSL_sk_num, SINCE_1_1, sk_num, BEFORE_1_1) \
    RENAMED(OPENSSL_sk_value, SINCE_1_1, sk_value, BEFORE_1_1) \
    RENAMED(OPENSSL_sk_push, SINCE_1_1, sk_push, BEFORE_1_1) \
    /* 1.0.2 and later */ \
    ENTRY(ASN1_TIME_diff, SINCE_1_0_2) \
    ENTRY(EVP_DigestVerifyInit, SINCE_1_0_2) \
    ENTRY(EVP_DigestVerifyFinal, SINCE_1_0_2) \
    ENTRY(EVP_DigestSignInit, SINCE_1_0_2) \
    ENTRY(EVP_DigestSignFinal, SINCE_1_0_2) \
    /* Before 1.1 */ \
    ENTRY(SSLv23_method, BEFORE_1_1) \
    ENTRY(EVP_CIPHER_CTX_init, BEFORE_1_1) \
    ENTRY(EVP_CIPHER_CTX_cleanup, BEFORE_1_1) \
    ENTRY(CRYPTO_num_locks, BEFORE_1_1) \
    ENTRY(CRYPTO_get_locking_callback, BEFORE_1_1) \
    ENTRY(CRYPTO_set_locking_callback, BEFORE_1_1) \
    ENTRY(CRYPTO_set_id_callback, BEFORE_1_1) \
    ENTRY(RAND_cleanup, BEFORE_1_1) \
    /* TLS contexts */ \
    ENTRY(SSL_CTX_new, ALL) \
    ENTRY(SSL_CTX_free, ALL) \
    ENTRY(SSL_CTX_use_PrivateKey, ALL) \
    ENTRY(SSL_CTX_use_PrivateKey_ASN1, ALL) \
    ENTRY(SSL_CTX_use_PrivateKey_file, ALL) \
    ENTRY(SSL_CTX_use_certificate, ALL) \
    ENTRY(SSL_CTX_use_certificate_ASN1, ALL) \
    ENTRY(SSL_CTX_use_certificate_file, ALL) \
    ENTRY(SSL_CTX_use_certificate_chain_file, ALL) \
    ENTRY(SSL_CTX_ctrl, ALL) \
    ENTRY(SSL_CTX_set_default_passwd_cb, ALL) \
    ENTRY(SSL_CTX_set_default_passwd_cb_userdata, ALL) \
    ENTRY(SSL_CTX_set_verify, ALL) \
    ENTRY(SSL_CTX_load_verify_locations, ALL) \
    ENTRY(SSL_CTX_set_default_verify_paths, ALL) \
    ENTRY(SSL_CTX_check_private_key, ALL) \
    ENTRY(SSL_CTX_set_client_CA_list, ALL) \
    ENTRY(SSL_CTX_add_client_CA, ALL) \
    ENTRY(SSL_load_client_CA_file, ALL) \
    ENTRY(SSL_CTX_set_cipher_list, ALL) \
    ENTRY(SSL_get_cipher_list, ALL) \
    ENTRY(SSL_CTX_get_cert_store, ALL) \
    ENTRY(SSL_CTX_set_cert_store, ALL) \
    ENTRY(SSL_CTX_set_alpn_protos, ALL) \
    ENTRY(SSL_CTX_set_alpn_select_cb, ALL) \
    ENTRY(SSL_get0_alpn_selected, ALL) \
    /* TLS connections */ \
    ENTRY(SSL_new, ALL) \
    ENTRY(SSL_free, ALL) \
    ENTRY(SSL_set_connect_state, ALL) \
    ENTRY(SSL_set_accept_state, ALL) \
    ENTRY(SSL_set_bio, ALL) \
    ENTRY(SSL_set_verify, ALL) \
    ENTRY(SSL_accept, ALL) \
    ENTRY(SSL_connect, ALL) \
    ENTRY(SSL_read, ALL) \
    ENTRY(SSL_write, ALL) \
    ENTRY(SSL_shutdown, ALL) \
    ENTRY(SSL_get_error, ALL) \
    ENTRY(SSL_get_SSL_CTX, ALL) \
    ENTRY(SSL_get_verify_result, ALL) \
    ENTRY(SSL_get_peer_cert_chain, ALL) \
    ENTRY(SSL_get_certificate, ALL) \
    ENTRY(SSL_get_current_cipher, ALL) \
    ENTRY(SSL_CIPHER_get_name, ALL) \
    ENTRY(SSL_ctrl, ALL) \
    ENTRY(SSL_renegotiate, ALL) \
    ENTRY(SSL_do_handshake, ALL) \
    ENTRY(SSL_version, ALL) \
    /* BIOs */ \
    ENTRY(BIO_s_mem, ALL) \
    ENTRY(BIO_new, ALL) \
    ENTRY(BIO_new_mem_buf, ALL) \
    ENTRY(BIO_new_file, ALL) \
    ENTRY(BIO_ctrl_pending, ALL) \
    ENTRY(BIO_free, ALL) \
    ENTRY(BIO_free_all, ALL) \
    ENTRY(BIO_read, ALL) \
    ENTRY(BIO_write, ALL) \
    ENTRY(BIO_ctrl, ALL) \
    /* Error queue */ \
    ENTRY(ERR_clear_error, ALL) \
    ENTRY(ERR_get_error, ALL) \
    ENTRY(ERR_error_string_n, ALL) \
    /* Certificates, names, extensions and ASN.1 values */ \
    ENTRY(X509_new, ALL) \
    ENTRY(X509_free, ALL) \
    ENTRY(X509_get_issuer_name, ALL) \
    ENTRY(X509_get_subject_name, ALL) \
    ENTRY(X509_set_version, ALL) \
    ENTRY(X509_set_serialNumber, ALL) \
    ENTRY(X509_get_pubkey, ALL) \
    ENTRY(X509_set_pubkey, ALL) \
    ENTRY(X509_gmtime_adj, ALL) \
    ENTRY(X509_NAME_get_text_by_NID, ALL) \
    ENTRY(X509_NAME_get_index_by_NID, ALL) \
    ENTRY(X509_NAME_get_entry, ALL) \
    ENTRY(X509_NAME_ENTRY_get_data, ALL) \
    ENTRY(X509V3_EXT_get, ALL) \
    ENTRY(X509_EXTENSION_get_object, ALL) \
    ENTRY(X509_get_serialNumber, ALL) \
    ENTRY(X509_get_ext_d2i, ALL) \
    ENTRY(X509_get_ext, ALL) \
    ENTRY(X509_get_ext_count, ALL) \
    ENTRY(ASN1_TIME_print, ALL) \
    ENTRY(X509_set_issuer_name, ALL) \
    ENTRY(X509_set_subject_name, ALL) \
    ENTRY(X509_sign, ALL) \
    ENTRY(X509_verify, ALL) \
    ENTRY(X509_NAME_new, ALL) \
    ENTRY(X509_NAME_free, ALL) \
    ENTRY(X509_NAME_dup, ALL) \
    ENTRY(X509_NAME_print_ex, ALL) \
    ENTRY(X509_NAME_add_entry_by_txt, ALL) \
    ENTRY(X509_NAME_cmp, ALL) \
    ENTRY(X509_INFO_free, ALL) \
    ENTRY(d2i_X509_bio, ALL) \
    ENTRY(i2d_X509_bio, ALL) \
    ENTRY(OBJ_nid2sn, ALL) \
    ENTRY(OBJ_obj2nid, ALL) \
    ENTRY(X509V3_conf_free, ALL) \
    ENTRY(GENERAL_NAME_free, ALL) \
    ENTRY(i2v_GENERAL_NAMES, ALL) \
    ENTRY(ASN1_INTEGER_set, ALL) \
    ENTRY(ASN1_STRING_dup, ALL) \
    ENTRY(ASN1_STRING_free, ALL) \
    /* Certificate stores and chain verification */ \
    ENTRY(X509_STORE_add_cert, ALL) \
    ENTRY(X509_STORE_CTX_new, ALL) \
    ENTRY(X509_STORE_CTX_init, ALL) \
    ENTRY(X509_STORE_CTX_free, ALL) \
    ENTRY(X509_verify_cert, ALL) \
    ENTRY(X509_STORE_CTX_get_current_cert, ALL) \
    ENTRY(X509_STORE_CTX_get_error, ALL) \
    ENTRY(X509_STORE_CTX_get_error_depth, ALL) \
    ENTRY(X509_verify_cert_error_string, ALL) \
    /* PEM, DER, PKCS#12 and key encoders */ \
    ENTRY(PEM_read_bio_X509, ALL) \
    ENTRY(PEM_X509_INFO_read_bio, ALL) \
    ENTRY(PEM_read_bio_PrivateKey, ALL) \
    ENTRY(PEM_read_bio_PUBKEY, ALL) \
    ENTRY(PEM_write_bio_PrivateKey, ALL) \
    ENTRY(PEM_write_bio_PUBKEY, ALL) \
    ENTRY(PEM_write_bio_X509, ALL) \
    ENTRY(d2i_PKCS12_bio, ALL) \
    ENTRY(PKCS12_PBE_add, ALL) \
    ENTRY(PKCS12_parse, ALL) \
    ENTRY(PKCS12_free, ALL) \
    /* Keys */ \
    ENTRY(EVP_PKEY_new, ALL) \
    ENTRY(EVP_PKEY_free, ALL) \
    ENTRY(EVP_PKEY_type, ALL) \
    ENTRY(EVP_PKEY_CTX_new_id, ALL) \
    ENTRY(EVP_PKEY_CTX_free, ALL) \
    ENTRY(EVP_PKEY_keygen_init, ALL) \
    ENTRY(EVP_PKEY_keygen, ALL) \
    ENTRY(EVP_PKEY_CTX_ctrl, ALL) \
    ENTRY(EC_GROUP_get_curve_name, ALL) \
    /* Digests and signatures */ \
    ENTRY(EVP_md5, ALL) \
    ENTRY(EVP_sha1, ALL) \
    ENTRY(EVP_sha256, ALL) \
    ENTRY(EVP_sha384, ALL) \
    ENTRY(EVP_sha512, ALL) \
    ENTRY(EVP_DigestInit_ex, ALL) \
    ENTRY(EVP_DigestUpdate, ALL) \
    ENTRY(EVP_DigestFinal_ex, ALL) \
    ENTRY(EVP_VerifyFinal, ALL) \
    ENTRY(EVP_SignFinal, ALL) \
    /* Symmetric ciphers */ \
    ENTRY(EVP_CIPHER_CTX_set_padding, ALL) \
    ENTRY(EVP_CIPHER_CTX_ctrl, ALL) \
    ENTRY(EVP_EncryptInit_ex, ALL) \
    ENTRY(EVP_EncryptUpdate, ALL) \
    ENTRY(EVP_EncryptFinal_ex, ALL) \
    ENTRY(EVP_DecryptInit_ex, ALL) \
    ENTRY(EVP_DecryptUpdate, ALL) \
    ENTRY(EVP_DecryptFinal_ex, ALL) \
    ENTRY(EVP_aes_256_cbc, ALL) \
    ENTRY(EVP_aes_256_gcm, ALL) \
    ENTRY(EVP_aes_256_ctr, ALL) \
    /* Key derivation and random numbers */ \
    ENTRY(PKCS5_PBKDF2_HMAC, ALL) \
    ENTRY(RAND_status, ALL) \
    ENTRY(RAND_seed, ALL) \
    ENTRY(RAND_bytes, ALL)
// clang-format on

namespace Crypto::Provider {

/// An entry is null where the library's level doesn't have it.
struct OpenSSLFunctions {
// NOLINTNEXTLINE(bugprone-macro-parentheses): a declaration
#define CRYPTO_OPENSSL_MEMBER(name, ...) decltype(&::name) name = nullptr;
    CRYPTO_OPENSSL_FUNCTIONS(CRYPTO_OPENSSL_MEMBER, CRYPTO_OPENSSL_MEMBER)
#undef CRYPTO_OPENSSL_MEMBER
};

}  // namespace Crypto::Provider
