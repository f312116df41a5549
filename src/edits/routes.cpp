#include "edits/routes.h"

#include "edits/complete.h"
#include "edits/compose.h"
#include "edits/jobs.h"
#include "edits/outpaint.h"
#include "edits/pixel_operations.h"
#include "edits/subjects.h"
#include "edits/wanx.h"

std::vector<http::Route> edits_routes()
{
    return http::group_routes({.failures = http::InternalFailures::shown},
        {
            {"GET", "/api/ai-canvases/{id}/jobs", handle_list_canvas_jobs},
            {"POST", "/api/ai-canvases/{id}/jobs", handle_create_canvas_job},
            {"GET", "/api/ai-canvases/{id}/jobs/{request_id}", handle_get_canvas_job},
            {"POST", "/api/ai-canvases/{id}/jobs/{request_id}", handle_report_canvas_job},
            {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/wanx", handle_wanx_status},
            {"POST", "/api/ai-canvases/{id}/jobs/{request_id}/wanx", handle_wanx_submit},
            {"GET", "/api/ai-canvases/{id}/outpaint", handle_outpaint_status},
            {"POST", "/api/ai-canvases/{id}/outpaint", handle_outpaint_submit},
            {"POST", "/api/generate/local-edit/compose", handle_compose_local_edit},
            {"POST", "/api/ai-canvases/{id}/crop", handle_crop},
            {"POST", "/api/ai-canvases/{id}/extract", handle_extract},
            {"POST", "/api/ai-canvases/{id}/magic-wand", handle_magic_wand},
            {"POST", "/api/ai-canvases/{id}/mask-composite", handle_mask_composite},
            {"POST", "/api/ai-canvases/{id}/subjects", handle_subjects},
            {"POST", "/api/ai-canvases/{id}/sam2", handle_sam2},
        });
}
