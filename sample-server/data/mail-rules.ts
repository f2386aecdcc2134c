/** What the company wants of the mails that leave it. */
export const mailRules = {
  approval_rules: [
    {
      send_type: '0',
      /** The subject ... */
      condition: 10,
      /** ... contains this. */
      operator: 0,
      condition_value: '独家代理',
      reviewer: 'boss',
      reviewer_name: '顾岚',
    },
  ],
  /** Whoever writes to an unknown address may put it on file first. */
  send_exists_cust: '2',
  exists_cust_check_type: 0,
  cust_type_range: 0,
  send_limit: 0,
  can_edit_mail: true,
  re_need_sub_note: false,
  send_need_sub_note: false,
  atta_size_limit: 20,
  atta_limit_type: 0,
  force_cc_addr: '',
  force_bcc_addr: '',
  force_inner: '',
  cust_info_type: 0,
  email_hide_type: '',
  cust_mail_hidden: false,
  auto_add_trace: false,
  trace_days: 3,
  auto_sended_merger: true,
  merge_to_child: true,
}
